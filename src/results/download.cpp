#include "results/download.h"

#include <algorithm>
#include <optional>

#include "base/error.h"
#include "base/hash.h"
#include "base/text.h"
#include "image/decode.h"
#include "media/avif.h"
#include "providers/fetch.h"
#include "providers/outputs.h"
#include "records/journals.h"
#include "records/work_files.h"
#include "results/progress.h"
#include "store/data_folder.h"
#include "store/files.h"
#include "store/unwritten.h"

namespace {

constexpr std::uint64_t max_image_bytes = 64u << 20;
constexpr std::uint64_t max_video_bytes = 512u << 20;
constexpr std::size_t max_message_bytes = 1u << 20;
constexpr const char* no_film_but_picture = "收到的是图片，不是视频";

/// The entry of a result; a new one when it was not noted before.
Json& find_output(Json& outputs, std::uint64_t index)
{
    const auto known = std::ranges::find_if(
        outputs, [&](const Json& output) { return as_unsigned(get_json_member(output, "index")) == index; });
    if (known != outputs.end()) return *known;
    outputs.push_back({{"index", index}});
    return outputs.back();
}

/// The connection that the work was ordered from; nothing once the settings no longer have it.
std::optional<UpstreamRoute> find_order_route(AppState& state, const Json& journal)
{
    const Json& snapshot = get_json_member(journal, "nativeProvider");
    if (!snapshot.is_object()) return std::nullopt;
    try {
        return resolve_stored_route(state, snapshot);
    } catch (const ApiError&) {
        return std::nullopt;
    }
}

std::uint64_t quantity_of(const Json& journal)
{
    return std::max<std::uint64_t>(as_unsigned(get_json_member(journal, "quantity")).value_or(1), 1);
}

/// The order whose answer brought the result, see output_number.
std::uint64_t submission_of(const Json& journal, const Json& output)
{
    return as_unsigned(get_json_member(output, "index")).value_or(0) % quantity_of(journal);
}

/// Some services name a file twice, to look at and to download. It was made and paid once, whatever the
/// addresses say. Equal files of two orders were paid twice.
bool is_copy(const Json& journal, const Json& output, const std::string& digest)
{
    return std::ranges::any_of(journal["outputs"], [&](const Json& other) {
        return &other != &output && is_output_delivered(other) && get_json_str(other, "digest") == digest
            && submission_of(journal, other) == submission_of(journal, output);
    });
}

void leave_out_copy(Json& output)
{
    output.update({{"isCopy", true}, {"pendingImageUrl", nullptr}});
}

std::string failed_download_text(const std::string& message)
{
    return "结果下载待恢复：" + message;
}

/// Fetches the results of one journal, and tells how far each is.
class Fetcher {
public:
    Fetcher(AppState& state, const Json& journal)
        : state_(state)
        , key_(require_str_field(journal, "key"))
        , route_(find_order_route(state, journal))
    {
    }

    std::string fetch_picture(const std::string& reference) const
    {
        std::string bytes;
        fetch(reference, max_image_bytes, [&](std::string_view piece) { bytes += piece; });
        return bytes;
    }

    struct Film {
        std::string beginning; // its first bytes
        std::string digest;
    };

    /// Writes the film into its file while it comes.
    Film fetch_film(const std::string& reference, StagedFile& file) const
    {
        std::string beginning;
        Sha256 hash;
        fetch(reference, max_video_bytes, [&](std::string_view piece) {
            beginning += piece.substr(0, max_message_bytes - beginning.size());
            hash.add(piece);
            file.add(piece);
        });
        return {std::move(beginning), hash.finish()};
    }

    /// Some relays answer with the film's address where others have the film itself.
    std::optional<std::string> find_film_address(Json message) const
    {
        auto addresses = extract_output_refs(message, "video", route_ ? route_->base : "");
        return addresses.empty() ? std::nullopt : std::optional(std::move(addresses.front()));
    }

private:
    void fetch(const std::string& reference, std::uint64_t limit,
        const std::function<void(std::string_view)>& take) const
    {
        const UpstreamRoute* const route = route_ ? &*route_ : nullptr;
        if (reference.starts_with("data:")) return fetch_result(reference, limit, route, take);
        DownloadProgressReporter reporter(state_, key_);
        fetch_result(
            reference, limit, route, take, [&](std::uint64_t received, std::optional<std::uint64_t> total) {
                reporter.report_download(received, total);
            });
        reporter.report_saving();
    }

    AppState& state_;
    std::string key_;
    std::optional<UpstreamRoute> route_;
};

/// Null for everything but a message in JSON.
Json read_message(std::string_view beginning)
{
    const std::string_view text = trim(beginning);
    if (!text.starts_with('{') && !text.starts_with('[')) return nullptr;
    try {
        return parse_json(text);
    } catch (const InternalError&) {
        return nullptr;
    }
}

/// Refuses what stands in the place of a result, such as the message of an expired address.
void refuse_words(std::string_view beginning, const std::string& wanted)
{
    if (trim(beginning.substr(0, 100)).starts_with('<')) throw InternalError("收到的是网页，不是" + wanted);
    if (!read_message(beginning).is_null()) throw InternalError("收到的是文字消息，不是" + wanted);
}

/// Refuses what is certainly no film. What nobody knows passes.
void check_film(Json& output, std::string_view beginning)
{
    const bool is_picture = !image_media_type(beginning).empty();
    output["isCover"] = is_picture;
    if (is_picture) throw InternalError(no_film_but_picture);
    refuse_words(beginning, "视频");
}

void store_film(
    AppState& state, const Json& journal, const Fetcher& fetcher, Json& output, const std::string& path)
{
    const std::string& reference = get_json_str(output, "pendingImageUrl");
    const auto store = [&](const std::string& address, bool may_lead_on) {
        StagedFile file(data_path(state, path));
        const auto [beginning, digest] = fetcher.fetch_film(address, file);
        const auto next = may_lead_on ? fetcher.find_film_address(read_message(beginning)) : std::nullopt;
        if (next) return next;
        check_film(output, beginning);
        if (is_copy(journal, output, digest)) {
            leave_out_copy(output);
            return next;
        }
        require_data_folder(state); // it took minutes
        file.commit();
        output.update({{"provisionalPath", path}, {"digest", digest}});
        return next;
    };
    if (const auto next = store(reference, true)) store(*next, false);
}

void store_picture(
    AppState& state, const Json& journal, const Fetcher& fetcher, Json& output, const std::string& path)
{
    std::string bytes = fetcher.fetch_picture(get_json_str(output, "pendingImageUrl"));
    refuse_words(bytes, "图片");
    const std::string digest = sha256_hex(bytes);
    if (is_copy(journal, output, digest)) return leave_out_copy(output);
    if (is_avif(bytes)) bytes = convert_avif(state, bytes);
    try {
        check_image_decodes(bytes);
    } catch (const InternalError& error) {
        output["unreadable"] = error.full_text();
        return;
    }
    save_work_file(state, path, bytes);
    output.erase("unreadable");
    output.update({{"provisionalPath", path}, {"digest", digest}});
}

void fetch_result(AppState& state, Json& journal, Json& output, const Fetcher& fetcher)
{
    try {
        const std::uint64_t index = as_unsigned(get_json_member(output, "index")).value_or(0);
        const std::string path = data_names::journal_result(require_str_field(journal, "key"), index);
        const auto store = get_json_str(journal, "mediaKind") == "video" ? store_film : store_picture;
        store(state, journal, fetcher, output, path);
    } catch (const InternalError& error) {
        if (is_disk_refusal(error)) throw; // says nothing about the result
        note_failed_download(journal, error.full_text());
    }
    save_generation_journal(state, journal);
}

}

void note_results(
    AppState& state, Json& journal, std::vector<std::string> references, std::uint64_t submission)
{
    if (references.empty()) return;
    if (!get_json_member(journal, "outputs").is_array()) throw ApiError(400, "恢复记录输出无效");
    for (std::size_t k = 0; k < references.size(); ++k) {
        Json& output = find_output(journal["outputs"], output_number(journal, submission, k));
        if (is_output_delivered(output) || is_left_out(output)) continue;
        output.update({{"latencyMs", 0}, {"pendingImageUrl", std::move(references[k])}});
    }
    save_generation_journal(state, journal);
}

std::map<std::uint64_t, std::string> fetch_results(
    AppState& state, Json& journal, std::size_t first, bool is_last_time)
{
    std::map<std::uint64_t, std::string> unusable;
    std::optional<Fetcher> fetcher;
    Json& outputs = journal["outputs"];
    for (std::size_t i = first; i < outputs.size(); ++i) {
        if (!is_output_undelivered(outputs[i])) continue;
        if (is_last_time || !outputs[i].contains("unreadable")) {
            if (!fetcher) fetcher.emplace(state, journal);
            fetch_result(state, journal, outputs[i], *fetcher);
        }
        if (const std::string& reason = get_json_str(outputs[i], "unreadable"); !reason.empty())
            unusable.emplace(as_unsigned(get_json_member(outputs[i], "index")).value_or(i), reason);
    }
    return unusable;
}

void leave_out_covers(Json& journal)
{
    Json& outputs = journal["outputs"];
    bool is_waiting = false;
    for (Json& output : outputs) {
        if (!get_json_flag(output, "isCover") || !is_output_undelivered(output)) continue;
        const bool has_film = std::ranges::any_of(outputs, [&](const Json& other) {
            return is_output_delivered(other)
                && submission_of(journal, other) == submission_of(journal, output);
        });
        if (has_film) output["pendingImageUrl"] = nullptr;
        is_waiting |= !has_film;
    }
    if (!is_waiting && get_json_member(journal, "errors").is_array()) {
        std::erase(
            journal["errors"].get_ref<Json::array_t&>(), Json(failed_download_text(no_film_but_picture)));
    }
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
