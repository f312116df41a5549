#include "nodes/speech_service.h"

#include <algorithm>

#include "base/error.h"
#include "base/hash.h"
#include "base/text.h"
#include "media/bare_samples.h"
#include "nodes/speech_status.h"
#include "providers/call.h"
#include "providers/fetch.h"
#include "providers/learned.h"
#include "providers/outputs.h"
#include "providers/refusal.h"

namespace {

constexpr std::size_t max_sound_bytes = 100 * 1024 * 1024;

constexpr const char* usual_voice = "Chinese (Mandarin)_Warm_Bestie";

/// Models that don't know MiniMax's voices.
struct OtherVoices {
    std::string_view model; // a part of its name
    std::string_view voices; // the usual one first
};

constexpr OtherVoices other_voices[] = {
    {"tts-1", "alloy、ash、coral、echo、fable、nova、onyx、sage、shimmer"},
    {"gpt-4o-mini-tts",
        "alloy、ash、ballad、cedar、coral、echo、fable、marin、nova、onyx、sage、shimmer、verse"},
};

const OtherVoices* find_other_voices(const UpstreamRoute& route)
{
    const auto row = std::ranges::find_if(other_voices,
        [&](const OtherVoices& row) { return route.upstream_model_id.find(row.model) != std::string::npos; });
    return row == std::end(other_voices) ? nullptr : &*row;
}

/// The page shows the usual voice as chosen, whether or not the user has done so.
std::string choose_voice(const Speech& speech, const OtherVoices* others)
{
    if (!speech.voice_id.empty() && speech.voice_id != usual_voice) return speech.voice_id;
    return others ? std::string(others->voices.substr(0, others->voices.find("、"))) : usual_voice;
}

constexpr const char* lost_answer = "语音服务连接中断";

ApiError no_sound()
{
    return ApiError(502, "语音服务没有返回有效音频");
}

http::Answer send_order(const UpstreamRoute& route, const char* path, const Json& order)
{
    http::Call call{.method = "POST", .url = join_api_url(route.base, path), .paid = true};
    call.headers.add("Content-Type", "application/json");
    apply_route_headers(call, route);
    call.body = json_value_to_string(order);
    return send_upstream(std::move(call), upstream_uncertain_error(lost_answer));
}

/// Resellers answer in forms of their own, with the address of the sound or with the sound as text. Nothing
/// for MiniMax's own form.
std::optional<std::string> find_resold_sound(Json& reply, const UpstreamRoute& route)
{
    const std::string* const told = find_json_text(reply, {"/data/audio", "/audio"});
    if (told && !told->empty()) {
        if (told->starts_with("http") || told->starts_with("data:"))
            return fetch_only_result(*told, max_sound_bytes, &route);
        if (reply.contains("base_resp")) return std::nullopt;
        auto sound = from_hex(*told);
        return sound ? sound : fetch_result_bytes("data:;base64," + *told, max_sound_bytes);
    }
    const auto places = extract_output_refs(reply, "video", route.base); // they name sounds like films
    if (places.empty()) return std::nullopt;
    return fetch_only_result(places.front(), max_sound_bytes, &route);
}

std::string read_minimax_sound(http::Answer answer, const UpstreamRoute& route)
{
    Json reply = read_upstream_response(std::move(answer), route);
    if (auto sound = find_resold_sound(reply, route)) return std::move(*sound);
    check_speech_service_status(reply, route, error_code::upstream_rejected);
    std::optional<std::string> sound;
    // A long text gives 100 MB of digits, so they are moved and not copied.
    if (!get_json_str(get_json_member(reply, "data"), "audio").empty())
        sound = from_hex(std::move(reply["data"]["audio"].get_ref<std::string&>()));
    if (!sound || sound->size() > max_sound_bytes) throw no_sound();
    return std::move(*sound);
}

std::string speak_as_minimax(const UpstreamRoute& route, const Speech& speech)
{
    const Json order{
        {"model", route.upstream_model_id},
        {"text", speech.text},
        {"stream", false},
        {"output_format", "hex"},
        {"voice_setting",
            {{"voice_id", choose_voice(speech, nullptr)}, {"speed", speech.speed}, {"vol", 1}, {"pitch", 0}}},
        {"audio_setting", {{"sample_rate", 32000}, {"bitrate", 128000}, {"format", "mp3"}, {"channel", 1}}},
    };
    return read_minimax_sound(send_order(route, "/v1/t2a_v2", order), route);
}

/// Sounds always have bytes that no text has.
bool is_text(const std::string& bytes)
{
    return make_valid_utf8(bytes) == bytes;
}

/// The answer is the sound itself, or says where it lies.
std::string speak_as_relay(const UpstreamRoute& route, const Speech& speech)
{
    const OtherVoices* const others = find_other_voices(route);
    const std::string voice = choose_voice(speech, others);
    const Json order{{"model", route.upstream_model_id}, {"input", speech.text}, {"voice", voice},
        {"speed", speech.speed}};
    http::Answer answer = send_order(route, "/v1/audio/speech", order);
    if (answer.status == 302 && !has_moved(answer)) {
        const std::string place(answer.headers.get("location").value_or(""));
        answer.body = fetch_only_result(place, max_sound_bytes, &route);
        answer.status = 200;
    }
    if (answer.status == 200 && !is_text(answer.body)) {
        const std::string type = ascii_lower(answer.headers.get("content-type").value_or(""));
        return make_playable(std::move(answer.body), type);
    }
    try {
        std::string sound = read_minimax_sound(std::move(answer), route);
        if (is_text(sound)) throw no_sound(); // say the page of an address that is gone
        return make_playable(std::move(sound), "");
    } catch (const ApiError& error) {
        const bool is_known = others && contains_any(others->voices, {voice});
        if (is_known || error.code() != error_code::upstream_rejected) throw;
        if (!others) {
            // The page offers the voices of MiniMax for every model.
            const bool names_voice = contains_any(ascii_lower(error.message()), {"voice", "音色"});
            if (!names_voice || route.upstream_model_id.find("speech-") != std::string::npos) throw;
            throw upstream_rejected_error("请在“手填 ID”中填写该模型自己的音色。" + error.message());
        }
        throw upstream_rejected_error("该模型没有音色“" + voice + "”，请在“手填 ID”中填写："
            + std::string(others->voices) + "。" + error.message());
    }
}

}

std::string speak(AppState& state, const UpstreamRoute& route, const Speech& speech)
{
    return order_without_task(lost_answer, [&] {
        auto& forms = state.shared<Learned<RelayForm>>();
        if (!forms.find(route).is_needed) {
            try {
                return speak_as_minimax(route, speech);
            } catch (const MissingPath&) {
                // A relay. Once it has spoken, it is known.
            }
        }
        std::string sound = speak_as_relay(route, speech);
        forms.keep(route, {.is_needed = true});
        return sound;
    });
}

std::string transcribe(const UpstreamRoute& route, http::FormField recording)
{
    const Json reply = order_without_task(lost_answer, [&] {
        return post_upstream_form(join_api_url(route.base, "/v1/audio/transcriptions"),
            {{"model", route.upstream_model_id}, std::move(recording)}, route,
            upstream_uncertain_error(lost_answer));
    });
    const std::string* const text = find_json_text(reply, {"/text"});
    if (!text) throw ApiError(502, "转写服务没有返回文本");
    return std::string(trim(*text));
}
