#include "nodes/transcripts.h"

#include <chrono>
#include <filesystem>
#include <memory>
#include <optional>
#include <thread>

#include "base/error.h"
#include "base/hash.h"
#include "base/ids.h"
#include "http/orders.h"
#include "media/audio_edit.h"
#include "media/recording.h"
#include "nodes/audio_field.h"
#include "nodes/speech_service.h"
#include "providers/call.h"
#include "providers/refusal.h"
#include "providers/services.h"
#include "records/canvas_assets.h"
#include "store/files.h"

namespace {

constexpr std::uint64_t max_sent_bytes = 25 * 1024 * 1024;
/// Services take a minute and more for it, and many relays cut the line after 100 seconds: that is paid, too.
constexpr std::chrono::minutes longest_whole{20};
constexpr std::chrono::minutes part_length{8}; // some models hear and write only so much at once
constexpr std::chrono::minutes older_part_length{45}; // of an earlier version

/// A sound on its way to the service.
struct Recording {
    AppState& state;
    const Json& canvas;
    UpstreamRoute route;
    std::filesystem::path path;
    const char* part_name; // where it doesn't go out as it is
    std::vector<http::FormField> parts = {};
};

/// Packs it anew, in parts of that length.
void cut(Recording& recording, std::chrono::seconds length, const std::function<bool()>& cancelled = {})
{
    recording.parts.clear();
    for (std::string& part :
        compress_audio(recording.state, recording.path, int(length.count()), cancelled)) {
        recording.parts.push_back(make_audio_field({.file_name = recording.part_name,
            .content_type = "audio/mp4",
            .bytes = std::make_shared<const std::string>(std::move(part))}));
    }
}

/// Where the text of one of `count` parts is kept.
SpeechJobRecord find_part(const Recording& recording, std::size_t count, std::size_t index)
{
    const Json part{recording.path.filename(), recording.route.upstream_model_id, count, index};
    return {recording.state, recording.canvas, parse_uuid(sha256_hex(part.dump()).substr(0, 32)).value()};
}

/// `length` is that of the whole; 0 where nobody can tell.
std::chrono::seconds choose_part_length(const Recording& recording, std::chrono::seconds length)
{
    if (length.count() > 0 && length < longest_whole) return longest_whole;
    // What is paid in longer parts is not paid again.
    const SpeechJobRecord older = find_part(recording, length / older_part_length + 1, 0);
    return older.find_result() ? older_part_length : part_length;
}

/// The sound as the node's card plays it.
std::filesystem::path render_edit(AppState& state, const Json& canvas, const Json& body,
    const std::string& node_id, const std::function<bool()>& client_gone)
{
    const std::string* const revision = find_json_text(body, {"/audioRevision"});
    const AudioEditRequest edit{.node_id = node_id,
        .asset_id = require_str_field(body, "assetId"),
        .revision = revision ? std::optional(*revision) : std::nullopt};
    return render_audio_edit(state, canvas, edit, client_gone).wav;
}

Recording read_recording(
    AppState& state, const Json& canvas, const Json& body, const std::function<bool()>& client_gone)
{
    UpstreamRoute route = resolve_service_route(state, "transcription");
    const EditAssetFile asset = find_edit_asset(state, canvas, require_str_field(body, "assetId"));
    std::string mime_type = require_str_field(asset.record, "mimeType");
    if (!mime_type.starts_with("audio/")) throw ApiError(400, "音频无法读取");
    Recording recording{state, canvas, std::move(route), asset.path, "audio.m4a"};
    std::string file_name = get_json_str(asset.record, "fileName");
    if (const std::string* const node_id = find_json_text(body, {"/nodeId"})) {
        recording.path = render_edit(state, canvas, body, *node_id, client_gone);
        recording.part_name = "edited-audio.m4a";
        file_name = "edited-audio.wav", mime_type = "audio/wav";
    }
    std::error_code failure;
    const std::uint64_t size = std::filesystem::file_size(recording.path, failure);
    if (failure) throw InternalError(failure);
    const std::chrono::seconds length = sound_length(state, recording.path, client_gone);
    // Most relays can't tell how long a WebM file is, and refuse it.
    if (length >= longest_whole || size > max_sent_bytes || mime_type == "audio/webm") {
        cut(recording, choose_part_length(recording, length), client_gone);
        return recording;
    }
    std::string bytes = read_file(recording.path);
    hide_origin(bytes);
    recording.parts.push_back(make_audio_field({.file_name = file_name,
        .content_type = mime_type,
        .bytes = std::make_shared<const std::string>(std::move(bytes))}));
    return recording;
}

void pause_orders(std::chrono::seconds length)
{
    const auto end = std::chrono::steady_clock::now() + length;
    while (std::chrono::steady_clock::now() < end && !http::are_orders_stopped())
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
}

/// Among so many orders there is often one for which a relay is too busy, free of charge. Whoever has left a
/// long recording to itself finds it written down all the same.
std::string transcribe_patiently(const UpstreamRoute& route, const http::FormField& part)
{
    for (const int seconds : {2, 10, 30, 60}) {
        try {
            return transcribe(route, part);
        } catch (const Unavailable& refusal) {
            if (refusal.answered != 429) throw;
        }
        pause_orders(std::chrono::seconds(seconds));
    }
    return transcribe(route, part);
}

Transcript transcribe_parts(const Recording& recording)
{
    const std::size_t count = recording.parts.size();
    if (count == 1) return {transcribe(recording.route, recording.parts.front()), {}};
    Transcript transcript;
    for (std::size_t i = 0; i < count; ++i) {
        const SpeechJobRecord record = find_part(recording, count, i);
        std::optional<Json> said = record.find_result();
        if (!said) {
            try {
                // Whether a key and a model are right shows at the first one.
                said = Json{{"text",
                    i == 0 ? transcribe(recording.route, recording.parts[i])
                           : transcribe_patiently(recording.route, recording.parts[i])}};
            } catch (const ApiError& error) {
                if (i == 0) throw;
                throw ApiError(error.status(),
                    error.message() + "（前 " + std::to_string(i) + " 段已转写，再次转写时不会重复收费）",
                    error.code());
            }
            record.keep(*said);
        }
        transcript.text += (transcript.text.empty() ? "" : "\n") + get_json_str(*said, "text");
        transcript.parts.push_back(record);
    }
    return transcript;
}

Transcript order_transcript(Recording recording)
{
    try {
        return transcribe_parts(recording);
    } catch (const ApiError& error) {
        // What is paid of several parts would be paid again in others.
        if (recording.parts.size() > 1 || !is_too_long(error)) throw;
    }
    before_order([&] { cut(recording, part_length); });
    return transcribe_parts(recording);
}

}

std::function<Transcript()> prepare_transcript(
    AppState& state, const Json& canvas, const Json& body, const std::function<bool()>& client_gone)
{
    return [recording = read_recording(state, canvas, body, client_gone)] {
        return order_transcript(recording);
    };
}
