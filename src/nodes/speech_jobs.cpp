#include "nodes/speech_jobs.h"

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
#include "nodes/speech_status.h"
#include "nodes/speech_text.h"
#include "providers/call.h"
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

constexpr const char* default_voice = "Chinese (Mandarin)_Warm_Bestie";
constexpr std::size_t longest_spoken_text = 7'000;
constexpr std::uint64_t max_sent_bytes = 25 * 1024 * 1024;
constexpr std::size_t max_received_bytes = 100 * 1024 * 1024;

/// One request of the page.
struct Job {
    AppState& state;
    const Json& canvas;
    const Json& body;
    const std::function<bool()>& client_gone;
    const std::string& request_id;
};

/// What is going to be sent.
struct Order {
    UpstreamRoute route;
    http::Call call;
};

Order make_order(const Job& job, std::string_view service, std::optional<std::string_view> model_id)
{
    Order order{.route = resolve_service_route(job.state, service, model_id)};
    order.route.request_id = canvas_job_key(get_json_str(job.canvas, "id"), job.request_id);
    order.call.method = "POST";
    order.call.paid = true;
    return order;
}

double read_speed(const Json& settings)
{
    const Json& value = get_json_member(settings, "speed");
    const double speed = value.is_number() ? value.get<double>() : 1;
    if (!(speed >= 0.5 && speed <= 2)) throw ApiError(400, "朗读速度无效");
    return speed;
}

Order order_speech(const Job& job)
{
    const std::string& node_id = require_str_field(job.body, "nodeId");
    PortValues values(get_json_member(get_json_member(job.canvas, "state"), "dataflow"));
    const Json* const node = values.find_node(node_id);
    if (!node || get_json_str(*node, "kind") != "ai-tts") throw ApiError(400, "语音节点不存在");
    const std::string* const model_id = find_json_text(*node, {"/modelId"});
    Order order
        = make_order(job, "speech", model_id ? std::optional<std::string_view>(*model_id) : std::nullopt);

    const std::string text = find_speech_text(values, *node);
    if (text.empty()) throw ApiError(400, "请填写有效朗读文本");
    if (const std::size_t length = count_code_points(text); length > longest_spoken_text) {
        throw ApiError(400,
            "朗读文本最多 " + std::to_string(longest_spoken_text) + " 字，现有 " + std::to_string(length)
                + " 字");
    }
    const Json& settings = get_json_member(*node, "data");
    const std::string* const voice = find_json_text(settings, {"/voiceId"});
    order.call.url = join_api_url(order.route.base, "/v1/t2a_v2");
    order.call.headers.add("Content-Type", "application/json");
    order.call.body = json_value_to_string({
        {"model", order.route.upstream_model_id},
        {"text", text},
        {"stream", false},
        {"output_format", "hex"},
        {"voice_setting",
            {{"voice_id", voice ? *voice : default_voice}, {"speed", read_speed(settings)}, {"vol", 1},
                {"pitch", 0}}},
        {"audio_setting", {{"sample_rate", 32000}, {"bitrate", 128000}, {"format", "mp3"}, {"channel", 1}}},
    });
    return order;
}

/// A sound that is too large as it is.
FormFilePart compress(const Job& job, const std::filesystem::path& sound, const char* file_name)
{
    std::string bytes = compress_audio(job.state, sound, job.client_gone);
    if (bytes.size() > max_sent_bytes) throw ApiError(400, "音频过长，压缩后仍超过 25 MB，请先截取后再转写");
    return {.file_name = file_name,
        .content_type = "audio/mp4",
        .bytes = std::make_shared<const std::string>(std::move(bytes))};
}

/// The sound as the node's card plays it.
FormFilePart read_edited_audio(const Job& job, const std::string& asset_id, const std::string& node_id)
{
    const std::string* const revision = find_json_text(job.body, {"/audioRevision"});
    const AudioEditRequest edit{.node_id = node_id,
        .asset_id = asset_id,
        .revision = revision ? std::optional(*revision) : std::nullopt};
    const auto wav = render_audio_edit(job.state, job.canvas, edit, job.client_gone).wav;
    std::error_code failure;
    const std::uint64_t size = std::filesystem::file_size(wav, failure);
    if (failure) throw InternalError(failure);
    if (size > max_sent_bytes) return compress(job, wav, "edited-audio.m4a");
    return {.file_name = "edited-audio.wav",
        .content_type = "audio/wav",
        .bytes = std::make_shared<const std::string>(read_file(wav))};
}

http::FormField read_audio(const Job& job)
{
    const std::string& asset_id = require_str_field(job.body, "assetId");
    const EditAssetFile asset = find_edit_asset(job.state, job.canvas, asset_id);
    const std::string& mime_type = require_str_field(asset.record, "mimeType");
    if (!mime_type.starts_with("audio/")) throw ApiError(400, "音频无法读取");
    if (const std::string* const node_id = find_json_text(job.body, {"/nodeId"})) {
        return make_audio_field(read_edited_audio(job, asset_id, *node_id));
    }
    if (asset.size > max_sent_bytes) return make_audio_field(compress(job, asset.path, "audio.m4a"));
    std::string bytes = read_file(asset.path);
    hide_origin(bytes);
    return make_audio_field({
        .file_name = get_json_str(asset.record, "fileName"),
        .content_type = mime_type,
        .bytes = std::make_shared<const std::string>(std::move(bytes)),
    });
}

Order order_transcript(const Job& job)
{
    Order order = make_order(job, "transcription", std::nullopt);
    order.call.url = join_api_url(order.route.base, "/v1/audio/transcriptions");
    order.call.body = std::vector<http::FormField>{{"model", order.route.upstream_model_id}, read_audio(job)};
    return order;
}

/// The service's reply. The record stays as it is when the work may have been done.
Json send_order(Order& order, const SpeechJobRecord& record)
{
    bool answered = false;
    order.call.on_head = [&](int, const http::Headers&) { answered = true; };
    apply_route_headers(order.call, order.route);
    try {
        const ApiError unanswered(502, "语音服务连接中断，已保留任务，请核对原请求");
        return read_upstream_response(send_upstream(std::move(order.call), unanswered), order.route);
    } catch (const ApiError& error) {
        if (answered || error.code() == error_code::upstream_rejected) record.fail(error);
        throw;
    }
}

/// What the service gave.
struct Delivery {
    std::string sound; // to be stored
    std::string asset_id; // its name then
    Json result; // the answer of the job; null while the sound is not stored
    UpstreamRoute route;
    Json billing;
};

std::string read_speech(Json reply, const SpeechJobRecord& record)
{
    try {
        check_speech_service_status(reply, error_code::upstream_rejected);
    } catch (const ApiError& error) {
        if (error.code() == error_code::upstream_rejected) record.fail(error);
        throw;
    }
    // A long text gives 100 MB of digits, so they are moved and not copied.
    require_str_field(get_json_member(reply, "data"), "audio");
    auto audio = from_hex(std::move(reply["data"]["audio"].get_ref<std::string&>()));
    if (!audio || audio->size() > max_received_bytes) {
        throw ApiError(502, "语音服务没有返回有效音频");
    }
    return std::move(*audio);
}

Json read_transcript(const Json& reply)
{
    return {{"text", first_code_points(require_str_field(reply, "text"), longest_canvas_text)}};
}

/// The answer of the job, once all of it is stored.
Json store(AppState& state, const Json& canvas, const SpeechJobRecord& record, const Delivery& delivery)
{
    Json result = delivery.result;
    if (result.is_null()) {
        result["asset"] = save_edit_asset(state, canvas, delivery.sound, "audio/mpeg", delivery.asset_id);
    }
    record.complete(result, delivery.route, delivery.billing);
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
    {
        const RecordLock one_at_a_time(state, key);
        write_unwritten(state, record.path());
        if (auto result = record.find_result()) return std::move(*result);
    }

    const bool speaks = get_json_str(body, "action") == "speech";
    Order order = speaks ? order_speech(job) : order_transcript(job);
    if (client_gone()) throw ApiError(400, "请求已取消，未提交语音任务");
    require_room_for_order(state);
    const RunningSubmission running(state, order.route.request_id);
    const std::string asset_id = speaks ? new_uuid() : "";
    record.begin(asset_id);
    Json reply = send_order(order, record);
    Delivery delivery{
        .asset_id = asset_id, .route = order.route, .billing = get_json_member(reply, "_billing")};
    if (speaks)
        delivery.sound = read_speech(std::move(reply), record);
    else
        delivery.result = read_transcript(reply);
    return store_or_keep(job, record, std::move(delivery));
}
