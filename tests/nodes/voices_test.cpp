#include "nodes/voices.h"

#include <gtest/gtest.h>

#include "support/speech_api.h"

namespace {

const Json success{{"status_code", 0}};

struct Voices : SpeechApi {
    Answer list(const std::string& query = "") { return send("GET", path_of(canvas) + "/voices" + query); }

    Answer clone(std::vector<FormPart> parts) { return send_form(path_of(canvas) + "/voices", parts); }

    void answer(const char* path, Json json, Json status = success)
    {
        json["base_resp"] = std::move(status);
        services.answer({{"path", path}, {"json", json}});
    }

    const Json canvas = state.put_canvas();
    const FormPart sample{"file", "sound", "a.WAV", "audio/wav"}, id{"voiceId", "My_voice-1"};
};

TEST_F(Voices, AreListedAsTheServiceNamesThem)
{
    answer("/v1/get_voice",
        {{"system_voice",
             {{{"voice_id", "a"}, {"voice_name", "甲"}}, {{"voice_id", "b"}, {"voice_name", ""}}}},
            {"voice_generation", Json::array()},
            {"voice_cloning", {{{"voice_id", "c"}, {"voice_name", 1}}}}});
    EXPECT_EQ(list(),
        (Answer{200,
            {{"voices",
                {{{"id", "a"}, {"name", "甲"}, {"type", "system"}},
                    {{"id", "b"}, {"name", ""}, {"type", "system"}},
                    {{"id", "c"}, {"name", "c"}, {"type", "custom"}}}}}}));
    EXPECT_EQ(services.requests()[0]["json"], (Json{{"voice_type", "all"}}));

    answer("/v1/get_voice", {{"voice_cloning", Json::array()}});
    EXPECT_EQ(list("?modelId=other"), (Answer{200, {{"voices", Json::array()}}}));
    EXPECT_EQ(list("?modelId="), refusal(400, "所选模型不可用，请重新选择模型"));
    answer("/v1/get_voice", Json::object());
    EXPECT_EQ(list(), refusal(502, "服务未返回有效的音色列表"));
    answer("/v1/get_voice", {{"system_voice", {{{"voice_id", 5}}}}});
    EXPECT_EQ(list(), refusal(400, "参数 voice_id 无效"));
    answer("/v1/get_voice", {{"system_voice", Json::array()}}, {{"status_code", 2049}});
    EXPECT_EQ(list(), refusal(400, "声音 API 认证失败，请检查密钥与音色服务权限"));
    services.answer(
        {{"status", 404}, {"json", {{"error", {{"message", "Invalid URL (POST /v1/get_voice)"}}}}}});
    EXPECT_EQ(list(), refusal(400, "此中转只能朗读，不能查询或定制音色。可使用内置音色，或手填音色 ID"));
}

TEST_F(Voices, AreClonedFromASample)
{
    answer("/v1/files/upload", {{"file", {{"file_id", 123}}}});
    answer("/v1/voice_clone", Json::object());
    const FormPart named{"file", "other", "a\\\"b.mp3", "audio/mpeg"};
    EXPECT_EQ(clone({sample, {"note", "?"}, named, id, {"modelId", ""}}),
        (Answer{200, {{"voiceId", "My_voice-1"}}}));
    const Json requests = services.requests();
    EXPECT_EQ(requests[0]["parts"],
        (Json{{{"name", "purpose"}, {"text", "voice_clone"}},
            {{"name", "file"}, {"fileName", "a%22b.mp3"}, {"contentType", "audio/mpeg"},
                {"text", "other"}}}));
    EXPECT_EQ(requests[1]["json"], (Json{{"file_id", 123}, {"voice_id", "My_voice-1"}}));

    // The answer gets lost, and the user tries again with the same id.
    answer("/v1/files/upload", {{"file", {{"file_id", 123}}}});
    services.answer({{"path", "/v1/voice_clone"}, {"text", "{"}, {"breaksOff", true}});
    const char* const lost = "没有收到结果，音色可能已经创建并扣费。再次创建会直接使用它";
    EXPECT_EQ(clone({sample, id}), (Answer{502, {{"code", "UPSTREAM_UNCERTAIN"}, {"error", lost}}}));
    answer("/v1/files/upload", {{"file", {{"file_id", 124}}}});
    answer("/v1/voice_clone", Json::object(), {{"status_code", 2039}, {"status_msg", "voice id taken"}});
    EXPECT_EQ(clone({sample, id}).status, 200);

    for (const Json& file_id : {Json(0), Json(-1), Json(1.0), Json(nullptr)}) {
        answer("/v1/files/upload", {{"file", {{"file_id", file_id}}}});
        EXPECT_EQ(clone({sample, id}), refusal(502, "MiniMax 没有接收音色样本，请重试"));
    }
}

TEST_F(Voices, BadFormsAreRefusedBeforeAnythingIsSent)
{
    const std::string largest(20 * 1024 * 1024, ' ');
    const char* const size = "音频样本不能超过 20 MB";
    const char* const name = "音色 ID 需以字母开头，使用 8～256 位字母、数字、下划线或连字符";
    const auto named = [](std::string text) { return FormPart{"voiceId", std::move(text)}; };
    const struct {
        std::vector<FormPart> parts;
        const char* error;
    } cases[] = {
        {{id}, "请选择音频样本"},
        {{{"file", "", "a.wav", "audio/wav"}}, size},
        {{{"file", largest + " ", "a.wav", "audio/wav"}}, size},
        {{{"file", "a", "a.ogg", "audio/ogg"}}, "请上传 WAV、MP3 或 M4A 音频样本"},
        {{{"file", "a", "a.wav", "audio/a b"}, id}, "音频格式无效"},
        {{sample}, name},
        {{sample, named("Seven_7")}, name},
        {{sample, named("1voice_id")}, name},
        {{sample, named("my voice")}, name},
        {{sample, named("声音声音声音")}, name},
        {{sample, named(std::string(257, 'a'))}, name},
        {{sample, id, {"modelId", "nothing"}}, "所选模型不可用，请重新选择模型"},
    };
    for (const auto& [parts, error] : cases) EXPECT_EQ(clone(parts), refusal(400, error));
    const http::Headers form{{"content-type", "multipart/form-data; boundary=x"}};
    EXPECT_EQ(read(request("POST", "ai-canvases" + path_of(canvas) + "/voices", form, "--x\r\nContent-")),
        refusal(400, "音色上传参数无效"));
    EXPECT_EQ(services.requests(), Json::array());

    answer("/v1/files/upload", {{"file", {{"file_id", "f"}}}});
    answer("/v1/voice_clone", Json::object());
    EXPECT_EQ(clone({{"file", largest}, named(std::string(256, 'a'))}).status, 200);
    EXPECT_EQ(services.requests()[0]["parts"][1]["fileName"], "sample.wav");
}

}
