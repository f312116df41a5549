#include "nodes/speech_jobs.h"

#include <optional>
#include <string>

#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "models/longest_prompt.h"
#include "nodes/speech_record.h"
#include "nodes/speech_service.h"
#include "nodes/speech_text.h"
#include "nodes/transcripts.h"
#include "providers/call.h"
#include "providers/services.h"
#include "records/canvas_assets.h"
#include "records/canvas_text.h"
#include "records/jobs.h"
#include "records/make_room.h"
#include "records/record_lock.h"
#include "records/running.h"
#include "store/unwritten.h"

namespace {

/// One request of the page.
struct Job {
    AppState& state;
    const Json& canvas;
    const Json& body;
    const std::function<bool()>& client_gone;
    const SpeechJobRecord record;
};

double read_speed(const Json& settings)
{
    const Json& value = get_json_member(settings, "speed");
    const double speed = value.is_number() ? value.get<double>() : 1;
    if (!(speed >= 0.5 && speed <= 2)) throw ApiError(400, "朗读速度无效");
    return speed;
}

/// Gives the order for the sound of a node's text.
std::function<std::string()> prepare_speech(const Job& job)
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
    if (const std::size_t length = count_code_points(text); length > longest_prompt) {
        throw ApiError(400,
            "朗读文本最多 " + std::to_string(longest_prompt) + " 字，现有 " + std::to_string(length) + " 字");
    }
    const Json& settings = get_json_member(*node, "data");
    const Speech speech{
        .text = text, .voice_id = get_json_str(settings, "voiceId"), .speed = read_speed(settings)};
    return [&state = job.state, route, speech] { return speak(state, route, speech); };
}

/// What comes of the order that `prepare` gives. It is noted before it is placed, so nobody places it again.
template <class Prepare>
auto order_once(const Job& job, const std::string& asset_id, Prepare&& prepare)
{
    const auto order = before_order([&] {
        auto prepared = prepare();
        if (job.client_gone()) throw ApiError(400, "请求已取消，未提交语音任务");
        require_room_for_order(job.state);
        return prepared;
    });
    job.record.begin(asset_id);
    try {
        return order();
    } catch (const ApiError& error) {
        job.record.fail(error);
        if (!error.code().empty()) throw;
        throw upstream_uncertain_error(error.message()); // an answer without a sound may be paid
    }
}

/// What was paid stays in memory for as long as it cannot be stored. `store` gives the answer of the job.
Json store_or_keep(const Job& job, std::function<Json()> store)
{
    try {
        return store();
    } catch (const ApiError&) {
        throw; // the canvas is gone
    } catch (const InternalError&) {
        keep_unwritten(job.state, job.record.path(), nullptr, std::move(store));
        throw;
    }
}

Json read_aloud(const Job& job)
{
    const std::string asset_id = new_uuid();
    std::string sound = order_once(job, asset_id, [&] { return prepare_speech(job); });
    // The request may be over when the disk takes it.
    const Json canvas{{"id", job.canvas["id"]}, {"ownerId", get_json_member(job.canvas, "ownerId")}};
    return store_or_keep(
        job, [&state = job.state, record = job.record, canvas, asset_id, sound = std::move(sound)] {
            const char* const type = sound.starts_with("RIFF") ? "audio/wav" : "audio/mpeg";
            const Json result{{"asset", save_edit_asset(state, canvas, sound, type, asset_id)}};
            record.complete(result);
            return result;
        });
}

Json write_down(const Job& job)
{
    const Transcript transcript = order_once(
        job, "", [&] { return prepare_transcript(job.state, job.canvas, job.body, job.client_gone); });
    return store_or_keep(job, [record = job.record, transcript] {
        const Json result{{"text", first_code_points(transcript.text, longest_canvas_text)}};
        record.complete(result);
        for (const SpeechJobRecord& part : transcript.parts) part.forget();
        return result;
    });
}

}

Json run_speech_job(
    AppState& state, const Json& canvas, const Json& body, const std::function<bool()>& client_gone)
{
    const std::string& request_id = require_str_field(body, "requestId");
    if (!is_uuid_text(request_id)) throw ApiError(400, "语音任务编号无效");
    const Job job{state, canvas, body, client_gone, SpeechJobRecord(state, canvas, request_id)};
    const std::string key = canvas_job_key(get_json_str(canvas, "id"), request_id);
    std::optional<OrderingRequest> running;
    {
        const RecordLock one_at_a_time(state, key);
        write_unwritten(state, job.record.path());
        if (auto result = job.record.find_result()) return std::move(*result);
        if (get_json_flag(body, "isOrdered")) {
            refuse_ordering(state, key); // whoever hears that orders anew: this one may still be on its way
            throw upstream_rejected_error("上次没有提交成功，未产生费用，可以重新生成");
        }
        running.emplace(state, key);
        if (running->is_stopped()) throw upstream_rejected_error("请求已取消，未提交语音任务");
    }
    return get_json_str(body, "action") == "speech" ? read_aloud(job) : write_down(job);
}
