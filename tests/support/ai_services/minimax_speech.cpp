// MiniMax's voices, OpenAI's, and a service that writes down what it hears. Every voice says the same
// sentence.

#include <mutex>

#include "base/hash.h"
#include "file_store.h"
#include "pictures.h"
#include "protocols.h"

namespace {

// Sent as base_resp with MiniMax's answers. OpenAI's voice and the transcription do without it.
const Json success{{"status_code", 0}, {"status_msg", "success"}};

// The voices cloned so far, kept in the shared state so that list_voices shows what clone_voice
// has added in an earlier request. Both must hold the mutex while they touch the list.
struct ClonedVoices {
    std::mutex mutex;
    Json list = Json::array();
};

http::Response speak(AppState& state, const http::Request&)
{
    take_time(state, 0.5);
    // MiniMax's audio travels as hex text inside the JSON, while speak_as_openai sends the same
    // file as plain bytes.
    return http::json(200,
        {{"data", {{"audio", to_hex(read_own_file("speech.mp3"))}, {"status", 2}}}, {"base_resp", success}});
}

http::Response speak_as_openai(AppState& state, const http::Request&)
{
    take_time(state, 0.5);
    return http::bytes(200, "audio/mpeg", read_own_file("speech.mp3"));
}

http::Response list_voices(AppState& state, const http::Request&)
{
    Json voices = Json::array();
    // The std::pair of the first entry settles the type of the whole list; the bare braces after
    // it could not be deduced by themselves.
    for (const auto& [id, name] : {std::pair("Chinese (Mandarin)_Warm_Bestie", "温暖闺蜜"),
             {"Chinese (Mandarin)_Gentleman", "温润男声"}, {"Chinese (Mandarin)_News_Anchor", "新闻女声"},
             {"Chinese (Mandarin)_Wise_Women", "阅历姐姐"}}) {
        voices.push_back({{"voice_id", id}, {"voice_name", name}});
    }
    auto& cloned = state.shared<ClonedVoices>();
    // Held until the reply has its own copy of the list, so a voice cloned meanwhile can't change
    // it halfway.
    const std::lock_guard lock(cloned.mutex);
    return http::json(
        200, {{"system_voice", std::move(voices)}, {"voice_cloning", cloned.list}, {"base_resp", success}});
}

http::Response upload_sample(AppState&, const http::Request&)
{
    // The sample is not kept. Every upload gets the id 1, and clone_voice doesn't ask for it.
    return http::json(200, {{"file", {{"file_id", 1}}}, {"base_resp", success}});
}

http::Response clone_voice(AppState& state, const http::Request& request)
{
    auto& cloned = state.shared<ClonedVoices>();
    const std::lock_guard lock(cloned.mutex);
    // Without a voice_id, at() throws before anything is added, and the guard frees the mutex. An
    // id sent twice is listed twice.
    cloned.list.push_back({{"voice_id", request.json().at("voice_id")}});
    return http::json(200, {{"base_resp", success}});
}

http::Response transcribe(AppState& state, const http::Request&)
{
    take_time(state, 0.5);
    return http::json(
        200, {{"text", "你好，这是演示用的声音。在设置里填好自己的服务以后，这里会读出你写的文字。"}});
}

}

std::vector<http::Route> minimax_speech()
{
    return {
        {"POST", "/v1/t2a_v2", speak},
        {"POST", "/v1/audio/speech", speak_as_openai},
        {"POST", "/v1/get_voice", list_voices},
        {"POST", "/v1/files/upload", upload_sample},
        {"POST", "/v1/voice_clone", clone_voice},
        {"POST", "/v1/audio/transcriptions", transcribe},
    };
}
