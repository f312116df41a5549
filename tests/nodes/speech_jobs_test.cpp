#include "nodes/speech_jobs.h"

#include <future>
#include <thread>

#include <gmock/gmock.h>

#include "base/hash.h"
#include "base/ids.h"
#include "records/canvas_assets.h"
#include "records/jobs.h"
#include "records/unfinished_work.h"
#include "support/media.h"
#include "support/small_disk.h"
#include "support/speech_api.h"
#include "support/wait.h"

namespace {

using namespace std::string_literals;

const Json success{{"status_code", 0}};

/// A canvas with a node that reads "你好" aloud.
struct SpeechJobs : SpeechApi {
    Json put_node(const Json& changes = Json::object())
    {
        Json node{{"id", "n"}, {"kind", "ai-tts"}, {"prompt", " 你好 "}, {"data", Json::object()}};
        node.update(changes);
        return state.put_canvas({{"state", {{"dataflow", {{"nodes", {node}}}}}}});
    }

    static Json speech(const std::string& id = new_uuid())
    {
        return {{"action", "speech"}, {"nodeId", "n"}, {"requestId", id}, {"modelId", "ignored"}};
    }

    void answer_with_sound(const std::string& bytes)
    {
        services.answer({{"path", "/v1/t2a_v2"},
            {"json", {{"base_resp", success}, {"data", {{"audio", to_hex(bytes)}}}}}});
    }
};

TEST_F(SpeechJobs, ReadAloudOnceAndAnswerTheSameAgain)
{
    const Json canvas = put_node({{"modelId", "other"}, {"data", {{"speed", 2}}}});
    const Json body = speech();
    answer_with_sound("\xFFmp3");
    const Answer answer = act(canvas, body);
    ASSERT_EQ(answer.status, 200) << answer.body;
    const Json& asset = answer.body["asset"];
    EXPECT_EQ(asset["mimeType"], "audio/mpeg");
    EXPECT_EQ(file_text(canvas_asset_path(state, asset)), "\xFFmp3");
    EXPECT_EQ(act(canvas, body), answer);

    ASSERT_EQ(services.requests().size(), 1u);
    const Json request = services.requests()[0];
    EXPECT_EQ(request["target"], "/v1/t2a_v2");
    EXPECT_EQ(request["headers"]["authorization"], "Bearer sk-secret");
    EXPECT_EQ(request["json"].dump(),
        R"({"audio_setting":{"bitrate":128000,"channel":1,"format":"mp3","sample_rate":32000},)"
        R"("model":"other","output_format":"hex","stream":false,"text":"你好","voice_setting":)"
        R"({"pitch":0,"speed":2.0,"voice_id":"Chinese (Mandarin)_Warm_Bestie","vol":1}})");
    EXPECT_EQ(record(canvas, body),
        (Json{{"status", "completed"}, {"ownerId", state.user}, {"result", answer.body},
            {"billingMode", "byok"}, {"costPoints", nullptr}, {"costCents", nullptr},
            {"ledgerTxId", nullptr}}));
}

/// The program is killed when the sound is stored and the record does not say so yet.
TEST_F(SpeechJobs, AreDoneWhenTheirSoundIsThere)
{
    const Json canvas = put_node();
    const Json body = speech();
    services.answer({{"path", "/v1/t2a_v2"}, {"delayMs", 500},
        {"json", {{"base_resp", success}, {"data", {{"audio", "00"}}}}}});
    auto answer = std::async(std::launch::async, [&] { return act(canvas, body); });
    while (services.requests().empty()) std::this_thread::yield();
    const Json begun = record(canvas, body);
    EXPECT_EQ(act(canvas, body), refusal(409, "此语音任务仍在处理，请稍后查询"));
    const Answer first = answer.get();
    ASSERT_EQ(first.status, 200) << first.body;

    write_json_file(resolve_canvas_job_path(
                        state, get_json_str(canvas, "id"), "dataflow-jobs", get_json_str(body, "requestId")),
        begun);
    EXPECT_EQ(act(canvas, body), first);
    std::filesystem::remove(canvas_asset_path(state, first.body["asset"]).replace_extension("json"));
    EXPECT_EQ(act(canvas, body), first) << "not even the record of the sound was written";
    EXPECT_EQ(services.requests().size(), 1u);
}

TEST_F(SpeechJobs, AreNeverSentAgain)
{
    const Json canvas = put_node();
    const Json good{{"base_resp", success}, {"data", {{"audio", "00"}}}};
    const auto with = [&](const Json& changes) { return merge_json_values(good, changes); };
    const char* const no_sound = "语音服务没有返回有效音频";
    const struct {
        Json service;
        int status;
        std::string error;
        const char* recorded;
    } cases[] = {
        {{{"json", with({{"base_resp", {{"status_code", 1008}}}})}}, 400,
            "声音 API 账户余额不足，请充值后重试", "failed"},
        {{{"json", with({{"base_resp", {{"status_code", 1026}, {"status_msg", "input new_sensitive"}}}})}},
            400, "声音服务拒绝了请求：input new_sensitive", "failed"},
        {{{"json", with({{"base_resp", {{"status_code", 2013}, {"status_msg", "no such sk-secret"}}}})}}, 400,
            "音色参数无效，请检查样本格式、时长和音色 ID 是否重复：no such [已隐藏]", "failed"},
        {{{"json", with({{"base_resp", {{"status_code", 1001}, {"status_msg", "timeout"}}}})}}, 502,
            "声音服务内部出错：timeout", "unknown"},
        {{{"json", with({{"base_resp", nullptr}})}}, 502, "服务未返回有效的音色结果", "unknown"},
        {{{"json", with({{"data", {{"audio", "0"}}}})}}, 502, no_sound, "unknown"},
        {{{"json", with({{"data", {{"audio", "0g"}}}})}}, 502, no_sound, "unknown"},
        {{{"json", with({{"data", nullptr}})}}, 502, no_sound, "unknown"},
        {{{"status", 400}, {"json", {{"message", "no"}}}}, 400, "AI 接口 HTTP 400：no", "failed"},
        {{{"status", 503}}, 502, "AI 接口 HTTP 503：服务暂不可用", "unknown"},
        {{{"text", "what"}}, 502, "语音服务连接中断", "unknown"},
        {{{"text", "{"}, {"breaksOff", true}}, 502, "语音服务连接中断", "unknown"},
    };
    for (const auto& [service, status, error, recorded] : cases) {
        const Json body = speech();
        services.answer(service);
        const Answer answer = act(canvas, body);
        EXPECT_EQ(answer.status, status);
        EXPECT_EQ(answer.body["error"], error);
        EXPECT_EQ(record(canvas, body)["status"], recorded) << error;
        const bool is_free = recorded == std::string("failed");
        EXPECT_EQ(act(canvas, body),
            (Answer{
                409, {{"code", is_free ? "UPSTREAM_REJECTED" : "UPSTREAM_UNCERTAIN"}, {"error", error}}}));
    }
    EXPECT_EQ(services.requests().size(), std::size(cases));

    Json data = *load_app_data(state);
    data["apiSettingsV2"]["connections"][0]["baseUrl"] = "https://127.0.0.1:1";
    put_data({{"apiSettingsV2", data["apiSettingsV2"]}});
    const Json body = speech();
    EXPECT_EQ(act(canvas, body),
        (Answer{400,
            {{"code", "UPSTREAM_REJECTED"},
                {"error", "无法连接 AI 服务，此次未发送收费请求，请检查网络和接口地址"}}}));
    EXPECT_EQ(record(canvas, body)["status"], "failed");
}

TEST_F(SpeechJobs, KeepWhatWasPaidUntilItCanBeStored)
{
    const Json canvas = put_node();
    const Json body = speech();
    const auto assets = state.data_root / "ai-canvases" / get_json_str(canvas, "id") / "assets";
    put_file(assets, "no folder");
    answer_with_sound("paid");
    for (int i = 0; i < 2; ++i) {
        const Answer failure = act(canvas, body);
        EXPECT_EQ(failure.status, 400);
        EXPECT_THAT(get_json_str(failure.body, "error"), testing::StartsWith("无法创建素材目录"));
    }
    std::filesystem::remove(assets);
    const Answer answer = act(canvas, body);
    ASSERT_EQ(answer.status, 200) << answer.body;
    EXPECT_EQ(file_text(canvas_asset_path(state, answer.body["asset"])), "paid");
    EXPECT_EQ(act(canvas, body), answer);
    EXPECT_EQ(services.requests().size(), 1u);
}

/// Nobody has to ask again for what waits for the disk.
TEST_F(SpeechJobs, AreStoredAsSoonAsTheDiskTakesThem)
{
    support::Share share(state.data_root);
    if (!share.is_there) GTEST_SKIP() << "this user cannot mount anything";
    const Json canvas = put_node();
    const Json body = speech();
    services.answer({{"path", "/v1/t2a_v2"}, {"delayMs", 500},
        {"json", {{"base_resp", success}, {"data", {{"audio", to_hex("paid")}}}}}});
    auto answer = std::async(std::launch::async, [&] { return act(canvas, body); });
    support::wait_until([&] { return !services.requests().empty(); });
    share.go_away();
    EXPECT_EQ(answer.get().status, 400);
    share.come_back();
    EXPECT_EQ(count_unfinished_work(DataLock(state)), 1u);
    support::wait_until([&] { return record(canvas, body)["status"] == "completed"; });
    EXPECT_EQ(file_text(canvas_asset_path(state, act(canvas, body).body["asset"])), "paid");
    EXPECT_EQ(count_unfinished_work(DataLock(state)), 0u);
    EXPECT_EQ(services.requests().size(), 1u);
}

TEST_F(SpeechJobs, RefuseBadInputBeforeAnythingIsSentOrStored)
{
    std::string long_text;
    for (int i = 0; i < 7001; ++i) long_text += "声";
    const auto body = [](const Json& changes) { return merge_json_values(speech(), changes); };
    const char* const bad_text = "请填写有效朗读文本";
    EXPECT_EQ(act(put_node(), body({{"requestId", new_uuid().substr(1)}})), refusal(400, "语音任务编号无效"));
    EXPECT_EQ(act(put_node(), body({{"requestId", 5}})), refusal(400, "参数 requestId 无效"));
    const struct {
        Json node, body;
        const char* error;
    } cases[] = {
        {{}, {{"nodeId", "m"}}, "语音节点不存在"},
        {{}, {{"nodeId", nullptr}}, "参数 nodeId 无效"},
        {{{"kind", "text"}}, {}, "语音节点不存在"},
        {{{"modelId", "writer"}}, {}, "所选模型不可用，请重新选择模型"},
        {{{"prompt", "\u3000 "}}, {}, bad_text},
        {{{"prompt", long_text}}, {}, "朗读文本最多 7000 字，现有 7001 字"},
        {{{"data", {{"speed", 0.49}}}}, {}, "朗读速度无效"},
        {{{"data", {{"speed", 2.01}}}}, {}, "朗读速度无效"},
    };
    for (const auto& [node, changes, error] : cases) {
        const Json canvas = put_node(node.is_null() ? Json::object() : node);
        EXPECT_EQ(act(canvas, body(changes.is_null() ? Json::object() : changes)), never_sent(error));
        EXPECT_FALSE(std::filesystem::exists(
            state.data_root / "ai-canvases" / get_json_str(canvas, "id") / "dataflow-jobs"));
    }
    EXPECT_EQ(services.requests(), Json::array());

    answer_with_sound("a");
    EXPECT_EQ(act(put_node({{"prompt", long_text.substr(3)}}), speech()).status, 200);
}

TEST_F(SpeechJobs, OrderNothingForAQuestion)
{
    const Json canvas = put_node();
    const Json body = speech();
    const Json question = merge_json_values(body, {{"isOrdered", true}});
    EXPECT_EQ(act(canvas, question), never_sent("上次没有提交成功，未产生费用，可以重新生成"));
    EXPECT_EQ(act(canvas, body), never_sent("请求已取消，未提交语音任务")) << "it was still on its way";
    EXPECT_EQ(services.requests(), Json::array());
}

TEST_F(SpeechJobs, GoToRelaysInTheFormThatTheseHave)
{
    const Json canvas = put_node({{"data", {{"voiceId", "male-qn-badao"}, {"speed", 1.5}}}});
    const Json missing{
        {"status", 404}, {"json", {{"error", {{"message", "Invalid URL (POST /v1/t2a_v2)"}, {"code", ""}}}}}};
    const auto relay_answers
        = [&](Json answer) { services.answer(merge_json_values(answer, {{"path", "/v1/audio/speech"}})); };
    const auto sound_of
        = [&](const Answer& answer) { return file_text(canvas_asset_path(state, answer.body["asset"])); };
    services.answer(merge_json_values(missing, {{"path", "/v1/t2a_v2"}}));
    relay_answers({{"base64", base64_encode("\xFFmp3")}, {"delayMs", 500}});
    const Json body = speech();
    auto answer = std::async(std::launch::async, [&] { return act(canvas, body); });
    support::wait_until([&] { return services.requests().size() == 2; });
    EXPECT_EQ(record(canvas, body)["status"], "running") << "a kill would leave a second order to be paid";
    EXPECT_EQ(sound_of(answer.get()), "\xFFmp3");
    EXPECT_EQ(services.last_order()["json"],
        (Json{{"model", "speech-1"}, {"input", "你好"}, {"voice", "male-qn-badao"}, {"speed", 1.5}}));

    // From now on it is asked in its own form at once. Some relays only say where the sound lies.
    services.forget();
    services.answer({{"path", "/files/a.mp3"}, {"status", 503}});
    services.answer({{"path", "/files/a.mp3"}, {"base64", base64_encode("\xFFother")}});
    relay_answers({{"status", 302}, {"headers", {{"location", services.secure_origin() + "/files/a.mp3"}}}});
    EXPECT_EQ(sound_of(act(canvas, speech())), "\xFFother");
    EXPECT_EQ(services.orders().size(), 1u);

    const struct {
        Json service;
        const char* error;
        const char* recorded;
    } cases[] = {
        {missing, "AI 接口 HTTP 404：Invalid URL (POST /v1/t2a_v2)", "failed"},
        {{{"status", 400}, {"json", {{"error", {{"message", "minimax TTS error: 2013"}}}}}},
            "AI 接口 HTTP 400：minimax TTS error: 2013", "failed"},
        {{{"json", {{"base_resp", {{"status_code", 1008}}}}}}, "声音 API 账户余额不足，请充值后重试",
            "failed"},
        {{{"text", "<!doctype html>"}}, "语音服务连接中断", "unknown"},
        {{{"json", {{"message", "busy"}, {"audio", ""}}}}, "服务未返回有效的音色结果", "unknown"},
    };
    for (const auto& [service, error, recorded] : cases) {
        relay_answers(service);
        const Json refused = speech();
        EXPECT_EQ(act(canvas, refused).body["error"], error);
        EXPECT_EQ(record(canvas, refused)["status"], recorded);
    }

    // Resellers of some makers name the place in JSON.
    services.answer({{"path", "/files/b.wav"}, {"base64", base64_encode("\xFFthird")}});
    relay_answers({{"json",
        {{"output", {{"audio", {{"data", ""}, {"url", services.secure_origin() + "/files/b.wav"}}}}}}}});
    EXPECT_EQ(sound_of(act(canvas, speech())), "\xFFthird");
    services.answer({{"path", "/files/c.wav"}, {"text", "<title>Gone</title>"}});
    relay_answers({{"json", {{"url", services.secure_origin() + "/files/c.wav"}}}});
    const Json lost = speech();
    EXPECT_EQ(act(canvas, lost).status, 502);
    EXPECT_EQ(record(canvas, lost)["status"], "unknown");
}

/// Some services send these unless asked for a format, which some of their models refuse.
TEST_F(SpeechJobs, GetAHeadWhereARelaySendsBareSamples)
{
    const Json canvas = put_node();
    services.answer({{"path", "/v1/t2a_v2"}, {"status", 404}});
    std::string wave, swapped;
    for (const int level : {0, 300, 500, 600, 500, 300, 0, -300, -500}) {
        const std::string sample = little(std::uint16_t(level), 2);
        wave += sample, swapped += {sample[1], sample[0]};
    }
    const auto head_of = [&](int rate) {
        return "RIFF" + little(36 + wave.size(), 4) + "WAVEfmt \x10\0\0\0\1\0\1\0"s + little(rate, 4)
            + little(2 * rate, 4) + "\2\0\x10\0data"s + little(wave.size(), 4);
    };
    const std::string whole = head_of(8000) + wave, mp3 = "\0\xFF\xFB\x90\x64\0\x0F\xF0\0\0"s;
    const struct {
        const char* type;
        std::string sent, stored;
    } cases[] = {
        {"audio/pcm;rate=16000;channels=1", wave, head_of(16'000) + wave},
        {"audio/L16; rate=16000", swapped, head_of(16'000) + wave},
        {"audio/L16;codec=pcm;rate=24000", wave + "\1", head_of(24'000) + wave},
        {"audio/mpeg", wave, head_of(24'000) + wave}, {"audio/pcm", whole, whole},
        {"audio/mpeg", mp3, mp3}, // players skip what lies before the first frame
    };
    for (const auto& [type, sent, stored] : cases) {
        services.answer({{"path", "/v1/audio/speech"}, {"base64", base64_encode(sent)},
            {"headers", {{"content-type", type}}}});
        const Json asset = act(canvas, speech()).body["asset"];
        EXPECT_EQ(file_text(canvas_asset_path(state, asset)), stored) << type;
        EXPECT_EQ(asset["mimeType"], stored == mp3 ? "audio/mpeg" : "audio/wav");
    }
}

TEST_F(SpeechJobs, OrderNothingForAClientThatHasLeft)
{
    const Json canvas = put_node();
    const Json body = speech();
    EXPECT_THROW(run_speech_job(state, canvas, body, [] { return true; }), ApiError);
    EXPECT_EQ(services.requests(), Json::array());
    answer_with_sound("a");
    EXPECT_EQ(act(canvas, body).status, 200);
}

}
