#include "results/download.h"

#include <algorithm>
#include <optional>

#include "base/error.h"
#include "base/text.h"
#include "image/decode.h"
#include "providers/fetch.h"
#include "records/generations.h"
#include "records/journals.h"
#include "results/progress.h"
#include "store/data_folder.h"

namespace {

constexpr std::uint64_t most_image_bytes = 64u << 20;
constexpr std::uint64_t most_video_bytes = 512u << 20;
constexpr std::size_t most_message_bytes = 1u << 20;

auto find_output(Json& outputs, std::uint64_t index)
{
    return std::ranges::find_if(
        outputs, [&](const Json& output) { return as_unsigned(get_json_member(output, "index")) == index; });
}

std::string failed_download_text(const std::string& message)
{
    return "结果下载待恢复：" + message;
}

std::uint64_t quantity_of(const Json& journal)
{
    return std::max<std::uint64_t>(as_unsigned(get_json_member(journal, "quantity")).value_or(1), 1);
}

/// The bytes of the result; nothing after a failure, which is noted.
std::optional<std::string> fetch(
    Json& journal, const std::string& reference, std::uint64_t limit, DownloadProgressReporter* reporter)
{
    FetchProgress progress;
    if (reporter) {
        progress = [&](std::uint64_t received, std::optional<std::uint64_t> total) {
            reporter->report_download(received, total);
        };
    }
    try {
        return fetch_result_bytes(reference, limit, progress);
    } catch (const ApiError& error) {
        note_failed_download(journal, error.message());
        return std::nullopt;
    }
}

constexpr const char* cover_picture = "收到的是图片，不是视频";

/// Why a fetched file is certainly no film; null for one, and for what nobody knows.
const char* explain_no_film(std::string_view bytes)
{
    if (!image_media_type(bytes).empty()) return cover_picture;
    const std::string_view text = trim(bytes.substr(0, most_message_bytes));
    if (text.starts_with('<')) return "收到的是网页，不是视频";
    if (!text.starts_with('{') && !text.starts_with('[')) return nullptr;
    try {
        parse_json(text);
        return "收到的是文字消息，不是视频";
    } catch (const InternalError&) {
        return nullptr;
    }
}

void check_picture(std::string_view bytes)
{
    try {
        check_image_decodes(bytes, large_pixel_cap);
    } catch (const InternalError& error) {
        throw ResultNotPicture(400, error.full_text());
    }
}

}

void download_generation_outputs(
    AppState& state, Json& journal, std::string reference, std::uint64_t output_index)
{
    if (!get_json_member(journal, "outputs").is_array()) throw ApiError(400, "恢复记录输出无效");
    Json& outputs = journal["outputs"];
    const auto known = find_output(outputs, output_index);
    if (known != outputs.end()
        && (get_json_member(*known, "provisionalPath").is_string()
            || get_json_member(*known, "savedAsset").is_object() || is_left_out(*known))) {
        return;
    }
    const auto rest = std::remove_if(outputs.begin(), outputs.end(),
        [&](const Json& output) { return as_unsigned(get_json_member(output, "index")) == output_index; });
    outputs.erase(rest, outputs.end());
    outputs.push_back({{"index", output_index}, {"latencyMs", 0}, {"pendingImageUrl", std::move(reference)}});
    save_generation_journal(state, journal);

    const std::string& key = require_str_field(journal, "key");
    const bool is_video = get_json_str(journal, "mediaKind") == "video";
    const std::string& pending = get_json_str(outputs.back(), "pendingImageUrl");
    std::optional<DownloadProgressReporter> reporter;
    if (!pending.starts_with("data:")) reporter.emplace(state, key);

    const auto bytes = fetch(
        journal, pending, is_video ? most_video_bytes : most_image_bytes, reporter ? &*reporter : nullptr);
    if (!bytes) {
        save_generation_journal(state, journal);
        return;
    }
    if (reporter) reporter->report_saving();
    if (!is_video) check_picture(*bytes);
    if (const char* const problem = is_video ? explain_no_film(*bytes) : nullptr) {
        outputs.back()["isCover"] = problem == cover_picture;
        note_failed_download(journal, problem);
        save_generation_journal(state, journal);
        return;
    }

    const std::string path = data_names::journal_result(key, output_index);
    save_generation_asset(state, path, *bytes);
    outputs.back()["provisionalPath"] = path;
    save_generation_journal(state, journal);
}

void leave_out_covers(Json& journal)
{
    Json& outputs = journal["outputs"];
    const std::uint64_t quantity = quantity_of(journal);
    const auto submission_of = [&](const Json& output) {
        return as_unsigned(get_json_member(output, "index")).value_or(0) % quantity;
    };
    bool is_waiting = false;
    for (Json& output : outputs) {
        if (!get_json_flag(output, "isCover") || !is_output_undelivered(output)) continue;
        const bool has_film = std::ranges::any_of(outputs, [&](const Json& other) {
            return is_output_delivered(other) && submission_of(other) == submission_of(output);
        });
        if (has_film) output["pendingImageUrl"] = nullptr;
        is_waiting |= !has_film;
    }
    if (!is_waiting && get_json_member(journal, "errors").is_array())
        std::erase(journal["errors"].get_ref<Json::array_t&>(), Json(failed_download_text(cover_picture)));
}

bool is_left_out(const Json& output)
{
    return get_json_flag(output, "isCover") && get_json_member(output, "pendingImageUrl").is_null();
}

void note_failed_download(Json& journal, const std::string& message)
{
    Json& errors = journal["errors"];
    if (!errors.is_array()) errors = Json::array();
    const Json text = failed_download_text(message);
    if (!is_json_value_in_list(text, errors)) errors.push_back(text);
}

std::uint64_t output_number(const Json& journal, std::uint64_t submission, std::uint64_t k)
{
    return submission + k * quantity_of(journal);
}

void merge_hosted_billing(Json& journal, const Json& reply)
{
    const Json& billing = get_json_member(reply, "_billing");
    const Json& transaction = get_json_member(billing, "ledgerTxId");
    if (!transaction.is_string()) return;
    const std::string& id = transaction.get_ref<const std::string&>();
    std::string ids;
    for (const std::string_view counted : split(get_json_str(journal, "ledgerTxId"), ',')) {
        if (counted == id) return;
        if (!counted.empty()) ids.append(counted).append(",");
    }
    journal["ledgerTxId"] = ids + id;
    for (const char* key : {"costCents", "costPoints"}) {
        const auto cost = as_unsigned(get_json_member(billing, key));
        if (!cost) continue;
        const std::uint64_t before = as_unsigned(get_json_member(journal, key)).value_or(0);
        journal[key] = before + std::min(*cost, UINT64_MAX - before);
    }
}
