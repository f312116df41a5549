#include "nodes/speech_jobs.h"

#include <chrono>
#include <cmath>
#include <memory>

#include "base/error.h"
#include "base/hash.h"
#include "base/ids.h"
#include "base/text.h"
#include "media/audio_edit.h"
#include "media/recording.h"
#include "nodes/audio_field.h"
#include "nodes/speech_record.h"
#include "nodes/speech_service.h"
#include "nodes/speech_text.h"
#include "providers/call.h"
#include "providers/refusal.h"
#include "providers/services.h"
#include "records/canvas_assets.h"
#include "records/canvas_text.h"
#include "records/jobs.h"
#include "records/make_room.h"
#include "records/record_lock.h"
#include "records/running.h"
#include "store/files.h"
#include "store/unwritten.h"

namespace {

constexpr std::size_t longest_spoken_text = 7'000;
constexpr std::uint64_t max_sent_bytes = 25 * 1024 * 1024;
/// Services take a minute and more for it, and many relays cut the line after 100 seconds: that is paid, too.
constexpr std::chrono::minutes longest_whole{20};
constexpr std::chrono::minutes part_length{8}; // some models hear and write only so much at once
constexpr std::chrono::minutes older_part_length{45}; // of an earlier version

/// One request of the page.
struct Job {
    AppState& state;
    const Json& canvas;
    const Json& body;
    const std::function<bool()>& client_gone;
    const std::string& request_id;
};

/// What the service gave.
struct Delivery {
    std::string sound; // to be stored
    std::string asset_id; // its name then
    Json result; // the answer of the job; null while the sound is not stored
    std::vector<std::filesystem::path> parts = {}; // what was kept of it until the whole is stored
};

/// Sends what has been prepared.
using Order = std::function<Delivery()>;

double read_speed(const Json& settings)
{
    const Json& value = get_json_member(settings, "speed");
    const double speed = value.is_number() ? value.get<double>() : 1;
    if (!(speed >= 0.5 && speed <= 2)) throw ApiError(400, "朗读速度无效");
    return speed;
}

Order prepare_speech(const Job& job)
{
    const std::string& node_id = require_str_field(job.body, "nodeId");
    PortValues values(get_json_member(get_json_member(job.canvas, "state"), "dataflow"));
    const Json* const node = values.find_node(node_id);
    if (!node || get_json_str(*node, "kind") != "ai-tts") throw ApiError(400, "语音节点不存在");
    const std::string* const model_id = find_json_text(*node, {"/modelId"});
    const UpstreamRoute route = resolve_service_route(
        job.state, "speech", model_id ? std::optional<std::string_view>(*model_id) : std::nullopt);

    const std::string text = find_speech_text(values, *node);
    if (text.empty()) throw ApiError(400, "请填写有效朗读文本");
    if (const std::size_t length = count_code_points(text); length > longest_spoken_text) {
        throw ApiError(400,
            "朗读文本最多 " + std::to_string(longest_spoken_text) + " 字，现有 " + std::to_string(length)
                + " 字");
    }
    const Json& settings = get_json_member(*node, "data");
    const Speech speech{
        .text = text, .voice_id = get_json_str(settings, "voiceId"), .speed = read_speed(settings)};
    return [&state = job.state, route, speech] { return Delivery{.sound = speak(state, route, speech)}; };
}

/// A sound to write down.
struct Recording {
    std::filesystem::path path;
    const char* part_name; // where it doesn't go out as it is
    std::vector<http::FormField> parts;
};

void compress(AppState& state, Recording& recording, std::chrono::seconds length,
    const std::function<bool()>& cancelled = {})
{
    recording.parts.clear();
    for (std::string& part : compress_audio(state, recording.path, int(length.count()), cancelled)) {
        recording.parts.push_back(make_audio_field({.file_name = recording.part_name,
            .content_type = "audio/mp4",
            .bytes = std::make_shared<const std::string>(std::move(part))}));
    }
}

/// The sound as the node's card plays it.
std::filesystem::path render_edit(const Job& job, const std::string& asset_id, const std::string& node_id)
{
    const std::string* const revision = find_json_text(job.body, {"/audioRevision"});
    const AudioEditRequest edit{.node_id = node_id,
        .asset_id = asset_id,
        .revision = revision ? std::optional(*revision) : std::nullopt};
    return render_audio_edit(job.state, job.canvas, edit, job.client_gone).wav;
}

/// The record of what is said in one of `count` parts of a recording.
SpeechJobRecord find_part(const Job& job, const UpstreamRoute& route, const Recording& recording,
    std::size_t count, std::size_t index)
{
    const Json part{recording.path.filename(), route.upstream_model_id, count, index};
    return {job.state, job.canvas, parse_uuid(sha256_hex(part.dump()).substr(0, 32)).value()};
}

/// How long the parts of a recording are; 0 stands for a length that nobody can tell.
std::chrono::seconds choose_part_length(
    const Job& job, const UpstreamRoute& route, const Recording& recording, std::chrono::seconds length)
{
    if (length.count() > 0 && length < longest_whole) return longest_whole;
    // What is paid in longer parts is not paid again.
    const SpeechJobRecord older = find_part(job, route, recording, length / older_part_length + 1, 0);
    return older.find_result() ? older_part_length : part_length;
}

Recording read_recording(const Job& job, const UpstreamRoute& route)
{
    const std::string& asset_id = require_str_field(job.body, "assetId");
    const EditAssetFile asset = find_edit_asset(job.state, job.canvas, asset_id);
    std::string mime_type = require_str_field(asset.record, "mimeType");
    if (!mime_type.starts_with("audio/")) throw ApiError(400, "音频无法读取");
    Recording recording{asset.path, "audio.m4a", {}};
    std::string file_name = get_json_str(asset.record, "fileName");
    if (const std::string* const node_id = find_json_text(job.body, {"/nodeId"})) {
        recording = {render_edit(job, asset_id, *node_id), "edited-audio.m4a", {}};
        file_name = "edited-audio.wav", mime_type = "audio/wav";
    }
    std::error_code failure;
    const std::uint64_t size = std::filesystem::file_size(recording.path, failure);
    if (failure) throw InternalError(failure);
    const std::chrono::seconds length = sound_length(job.state, recording.path, job.client_gone);
    // Most relays can't tell how long a WebM file is, and refuse it.
    if (length >= longest_whole || size > max_sent_bytes || mime_type == "audio/webm") {
        compress(job.state, recording, choose_part_length(job, route, recording, length), job.client_gone);
        return recording;
    }
    std::string bytes = read_file(recording.path);
    hide_origin(bytes);
    recording.parts.push_back(make_audio_field({.file_name = file_name,
        .content_type = mime_type,
        .bytes = std::make_shared<const std::string>(std::move(bytes))}));
    return recording;
}

/// Thrown for a part when those before it are paid.
class LaterPartFailed : public ApiError {
    using ApiError::ApiError;
};

/// Each part is paid by itself. Until the whole is there its text stays with the canvas, so that whoever
/// orders anew after a failure doesn't pay for it again.
Delivery transcribe_parts(const Job& job, const UpstreamRoute& route, const Recording& recording)
{
    const auto deliver = [](const std::string& text) {
        return Delivery{.result = {{"text", first_code_points(text, longest_canvas_text)}}};
    };
    const std::size_t count = recording.parts.size();
    if (count == 1) return deliver(transcribe(route, recording.parts.front()));
    std::string text;
    std::vector<std::filesystem::path> kept;
    for (std::size_t i = 0; i < count; ++i) {
        const SpeechJobRecord record = find_part(job, route, recording, count, i);
        std::optional<Json> said = record.find_result();
        if (!said) {
            try {
                said = Json{{"text", transcribe(route, recording.parts[i])}};
            } catch (const ApiError& error) {
                if (i == 0) throw;
                throw LaterPartFailed(error.status(),
                    error.message() + "（前 " + std::to_string(i) + " 段已转写，再次转写时不会重复收费）",
                    error.code());
            }
            record.keep(*said);
        }
        text += (text.empty() ? "" : "\n") + get_json_str(*said, "text");
        kept.push_back(record.path());
    }
    Delivery delivery = deliver(text);
    delivery.parts = std::move(kept);
    return delivery;
}

Delivery write_down(const Job& job, const UpstreamRoute& route, Recording recording)
{
    try {
        return transcribe_parts(job, route, recording);
    } catch (const LaterPartFailed&) {
        throw; // in other parts it would be paid again
    } catch (const ApiError& error) {
        if (recording.parts.size() > 1 || !is_too_long(error)) throw;
    }
    before_order([&] { compress(job.state, recording, part_length); });
    return transcribe_parts(job, route, recording);
}

Order prepare_transcript(const Job& job)
{
    const UpstreamRoute route = resolve_service_route(job.state, "transcription");
    return
        [&job, route, recording = read_recording(job, route)] { return write_down(job, route, recording); };
}

/// The answer of the job, once all of it is stored.
Json store(AppState& state, const Json& canvas, const SpeechJobRecord& record, const Delivery& delivery)
{
    Json result = delivery.result;
    if (result.is_null()) {
        const char* const type = delivery.sound.starts_with("RIFF") ? "audio/wav" : "audio/mpeg";
        result["asset"] = save_edit_asset(state, canvas, delivery.sound, type, delivery.asset_id);
    }
    record.complete(result);
    std::error_code ignored;
    for (const auto& path : delivery.parts) {
        forget_unwritten(state, path);
        std::filesystem::remove(path, ignored);
    }
    return result;
}

/// It is paid, so it stays in memory for as long as it cannot be stored.
Json store_or_keep(const Job& job, const SpeechJobRecord& record, Delivery delivery)
{
    try {
        return store(job.state, job.canvas, record, delivery);
    } catch (const ApiError&) {
        throw; // the canvas is gone
    } catch (const InternalError&) {
        const Json canvas{{"id", job.canvas["id"]}, {"ownerId", get_json_member(job.canvas, "ownerId")}};
        const auto kept = std::make_shared<const Delivery>(std::move(delivery));
        keep_unwritten(job.state, record.path(), nullptr,
            [&state = job.state, canvas, record, kept] { store(state, canvas, record, *kept); });
        throw;
    }
}

}

Json run_speech_job(
    AppState& state, const Json& canvas, const Json& body, const std::function<bool()>& client_gone)
{
    const Job job{state, canvas, body, client_gone, require_str_field(body, "requestId")};
    if (!is_uuid_text(job.request_id)) throw ApiError(400, "语音任务编号无效");
    const SpeechJobRecord record(state, canvas, job.request_id);
    const std::string key = canvas_job_key(get_json_str(canvas, "id"), job.request_id);
    std::optional<OrderingRequest> running;
    {
        const RecordLock one_at_a_time(state, key);
        write_unwritten(state, record.path());
        if (auto result = record.find_result()) return std::move(*result);
        if (get_json_flag(body, "isOrdered")) {
            refuse_ordering(state, key); // whoever hears that orders anew: this one may still be on its way
            throw upstream_rejected_error("上次没有提交成功，未产生费用，可以重新生成");
        }
        running.emplace(state, key);
        if (running->is_stopped()) throw upstream_rejected_error("请求已取消，未提交语音任务");
    }

    const bool speaks = get_json_str(body, "action") == "speech";
    const Order order = before_order([&] {
        Order prepared = speaks ? prepare_speech(job) : prepare_transcript(job);
        if (client_gone()) throw ApiError(400, "请求已取消，未提交语音任务");
        require_room_for_order(state);
        return prepared;
    });
    const std::string asset_id = speaks ? new_uuid() : "";
    record.begin(asset_id);
    Delivery delivery;
    try {
        delivery = order();
    } catch (const ApiError& error) {
        record.fail(error);
        if (!error.code().empty()) throw;
        throw upstream_uncertain_error(error.message()); // an answer without a sound may be paid
    }
    delivery.asset_id = asset_id;
    return store_or_keep(job, record, std::move(delivery));
}
