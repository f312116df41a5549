#include "nodes/voices.h"

#include <algorithm>
#include <functional>

#include "base/text.h"
#include "http/form_errors.h"
#include "nodes/audio_field.h"
#include "nodes/speech_status.h"
#include "providers/call.h"
#include "providers/refusal.h"
#include "providers/services.h"
#include "records/canvases.h"

namespace {

constexpr std::uint64_t max_sample_bytes = 20 * 1024 * 1024;
constexpr std::uint64_t max_text_bytes = 1024 * 1024;

constexpr int voice_id_taken = 2039;
constexpr const char* lost_clone = "没有收到结果，音色可能已经创建并扣费。再次创建会直接使用它";

struct VoiceList {
    const char* key;
    const char* type;
};

constexpr VoiceList voice_lists[]
    = {{"system_voice", "system"}, {"voice_cloning", "custom"}, {"voice_generation", "custom"}};

struct CloneForm {
    std::optional<FormFilePart> sample;
    std::string voice_id;
    std::string model_id;
};

FormFilePart read_sample(http::FormPart& part)
{
    auto bytes = http::with_form_message("音频样本读取失败", [&] { return part.read(max_sample_bytes); });
    if (!bytes || bytes->empty()) throw ApiError(400, "音频样本不能超过 20 MB");
    FormFilePart sample{.file_name = part.file_name.value_or("sample.wav"),
        .content_type = part.content_type.value_or("application/octet-stream"),
        .bytes = std::make_shared<const std::string>(std::move(*bytes))};
    const std::string name = ascii_lower(sample.file_name);
    if (!name.ends_with(".wav") && !name.ends_with(".mp3") && !name.ends_with(".m4a")) {
        throw ApiError(400, "请上传 WAV、MP3 或 M4A 音频样本");
    }
    return sample;
}

std::string read_text(http::FormPart& part, const char* failure)
{
    auto text = http::with_form_message(failure, [&] { return part.read(max_text_bytes); });
    if (!text) throw ApiError(400, failure);
    return make_valid_utf8(std::move(*text));
}

/// Of two fields with one name the later one counts.
CloneForm read_clone_form(http::Form& form)
{
    CloneForm result;
    while (http::FormPart* const part
        = http::with_form_message("音色上传参数无效", [&] { return form.next(); })) {
        if (part->name == "file")
            result.sample = read_sample(*part);
        else if (part->name == "voiceId")
            result.voice_id = read_text(*part, "音色 ID 无效");
        else if (part->name == "modelId")
            result.model_id = read_text(*part, "语音模型编号无效");
    }
    return result;
}

bool is_voice_id(std::string_view text)
{
    return text.size() >= 8 && text.size() <= 256 && is_alphanumeric(text.front())
        && !(text.front() >= '0' && text.front() <= '9')
        && std::ranges::all_of(text, [](char c) { return is_alphanumeric(c) || c == '_' || c == '-'; });
}

/// The reply to a call that was carried out. `lost` says what is so when none arrives.
Json ask_for_voices(const UpstreamRoute& route, const char* lost, const std::function<Json()>& call)
{
    try {
        Json reply = order_without_task(lost, call);
        check_speech_service_status(reply, route);
        return reply;
    } catch (const MissingPath&) {
        throw ApiError(400, "此中转只能朗读，不能查询或定制音色。可使用内置音色，或手填音色 ID");
    }
}

/// The provider's id of the stored sample, a text or a number.
Json upload_sample(const UpstreamRoute& route, const FormFilePart& sample)
{
    const char* const lost = "音色样本上传失败，请检查网络";
    const Json reply = ask_for_voices(route, lost, [&] {
        return post_upstream_form(join_api_url(route.base, "/v1/files/upload"),
            {{"purpose", "voice_clone"}, make_audio_field(sample)}, route, ApiError(502, lost));
    });
    const Json& id = get_json_member(get_json_member(reply, "file"), "file_id");
    if (!id.is_string() && as_unsigned(id).value_or(0) == 0) {
        throw ApiError(502, "MiniMax 没有接收音色样本，请重试");
    }
    return id;
}

}

http::Response handle_voice_list(AppState& state, const http::Request& request)
{
    load_edit_canvas(state, request.path("id"));
    const UpstreamRoute route = resolve_service_route(state, "speech", request.query("modelId"));
    const Json reply = ask_for_voices(route, "没有收到音色列表，请检查网络后重试", [&] {
        return post_upstream_json(
            join_api_url(route.base, "/v1/get_voice"), Json{{"voice_type", "all"}}, route);
    });

    bool has_list = false;
    Json voices = Json::array();
    for (const auto& [key, type] : voice_lists) {
        has_list |= get_json_member(reply, key).is_array();
        for (const Json& voice : get_json_array(reply, key)) {
            const std::string& id = require_str_field(voice, "voice_id");
            const std::string* const name = find_json_text(voice, {"/voice_name"});
            voices.push_back({{"id", id}, {"name", name ? *name : id}, {"type", type}});
        }
    }
    if (!has_list) throw ApiError(502, "服务未返回有效的音色列表");
    return http::json(200, {{"voices", std::move(voices)}});
}

http::Response handle_voice_clone(AppState& state, const http::Request& request)
{
    const auto parts = request.form();
    load_edit_canvas(state, request.path("id"));
    const CloneForm form = read_clone_form(*parts);
    if (!is_voice_id(form.voice_id)) {
        throw ApiError(400, "音色 ID 需以字母开头，使用 8～256 位字母、数字、下划线或连字符");
    }
    if (!form.sample) throw ApiError(400, "请选择音频样本");
    const UpstreamRoute route = resolve_service_route(state, "speech",
        form.model_id.empty() ? std::nullopt : std::optional<std::string_view>(form.model_id));

    const Json file_id = upload_sample(route, *form.sample);
    ask_for_voices(route, lost_clone, [&] {
        Json reply = post_upstream_json(join_api_url(route.base, "/v1/voice_clone"),
            Json{{"file_id", file_id}, {"voice_id", form.voice_id}}, route);
        // The page makes up an id for each recording: one that is taken was paid by a try whose answer got
        // lost.
        if (get_json_member(get_json_member(reply, "base_resp"), "status_code") == voice_id_taken)
            reply["base_resp"]["status_code"] = 0;
        return reply;
    });
    return http::json(200, {{"voiceId", form.voice_id}});
}
