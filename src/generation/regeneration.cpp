#include "generation/regeneration.h"

#include <algorithm>

#include "base/text.h"
#include "models/native_video.h"

namespace {

using namespace std::chrono_literals;

bool qualifies(const Json& work, const Json& journal, TimePoint now)
{
    const auto agrees = [&](const char* in_journal, const char* in_work) {
        return json_equal(get_json_member(journal, in_journal), get_json_member(work, in_work));
    };
    if (!agrees("userId", "userId") || !agrees("generationId", "id")) return false;
    if (get_json_str(journal, "state") != "finalized" || get_json_flag(journal, "regeneration")) return false;
    const std::string& quality = get_json_str(get_json_member(journal, "nativeOptions"), "videoQuality");
    if (!equal_ignoring_ascii_case(quality, "768P")) return false;

    // At a relay without MiniMax's path it was ordered in another form.
    const Json& provider = get_json_member(journal, "nativeProvider");
    if (provider.is_object() && !is_minimax_h3_native_video_model(provider)) return false;

    const auto submitted = parse_rfc3339(get_json_str(journal, "submittedAt"));
    if (!submitted) return false;
    const auto age = std::chrono::duration_cast<std::chrono::milliseconds>(now - *submitted);
    return age >= 0ms && age <= 7 * 24h;
}

/// Which result of its work a video is.
std::optional<std::uint64_t> find_video_index(const Json& work, const std::string& asset_id)
{
    for (const Json& asset : get_json_array(work, "assets")) {
        if (get_json_str(asset, "id") != asset_id || get_json_str(asset, "kind") != "output"
            || !get_json_str(asset, "mimeType").starts_with("video/")) {
            continue;
        }
        const auto place = as_unsigned(get_json_member(asset, "sortOrder"));
        return place && *place % 2 == 1 ? std::optional(*place / 2) : std::nullopt;
    }
    return std::nullopt;
}

std::optional<std::string> non_empty_text(const Json& value)
{
    return value.is_string() && value != "" ? std::optional(value.get<std::string>()) : std::nullopt;
}

bool is_empty_array(const Json& value)
{
    return value.is_array() && value.empty();
}

}

std::string regeneration_request_id(const Json& work, const std::string& asset_id)
{
    return "h3-2k:" + require_str_field(work, "id") + ":" + asset_id;
}

std::optional<std::string> read_h3_regeneration_source(
    const Json& work, const Json& journal, const std::string& asset_id, TimePoint now)
{
    if (!qualifies(work, journal, now)) return std::nullopt;
    const auto index = find_video_index(work, asset_id);
    if (!index) return std::nullopt;

    const Json& known_ids = get_json_member(journal, "legacyOutputTaskIds");
    if (known_ids.is_array()) {
        return *index < known_ids.size() ? non_empty_text(known_ids[*index]) : std::nullopt;
    }
    const auto has_index
        = [&](const Json& element) { return as_unsigned(get_json_member(element, "index")) == index; };
    const bool was_delivered
        = std::ranges::any_of(get_json_array(journal, "outputs"), [&](const Json& output) {
              return has_index(output) && get_json_member(output, "savedAsset").is_object();
          });
    if (!was_delivered) return std::nullopt;
    const Json& tasks = get_json_array(journal, "tasks");
    const auto task = std::ranges::find_if(
        tasks, [&](const Json& each) { return has_index(each) && get_json_str(each, "state") != "failed"; });
    return task == tasks.end() ? std::nullopt : non_empty_text(get_json_member(*task, "taskId"));
}

bool is_refused_regeneration(const Json& journal)
{
    return get_json_flag(journal, "regeneration") && get_json_member(journal, "submissionError").is_string();
}

bool is_regeneration_retry_allowed(const Json& journal)
{
    return get_json_flag(journal, "retryAllowed") && get_json_member(journal, "submissionError").is_string()
        && get_json_member(journal, "outcomeUnknown") == false && !get_json_flag(journal, "historySaved")
        && is_empty_array(get_json_member(journal, "tasks"))
        && is_empty_array(get_json_member(journal, "outputs"));
}
