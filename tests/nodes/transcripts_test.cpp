#include "nodes/transcripts.h"

#include <future>
#include <thread>

#include "base/hash.h"
#include "base/ids.h"
#include "records/canvas_assets.h"
#include "records/jobs.h"
#include "support/media.h"
#include "support/small_disk.h"
#include "support/speech_api.h"

namespace {

using Transcripts = SpeechApi;

TEST_F(Transcripts, WriteDownWhatASoundSays)
{
    support::install_media_tools(state);
    Json canvas = state.put_canvas();
    const std::string wav = support::make_wav({1000, 2000});
    const Json sound = store_canvas_asset(state, canvas, wav, "audio/wav");
    const Json segment{{"sourceAssetId", sound["id"]}, {"inPoint", 1}, {"outPoint", 2}, {"gain", 1},
        {"fadeIn", 0}, {"fadeOut", 0}};
    canvas["state"]["dataflow"]["nodes"] = {{{"id", "n"}, {"assetId", sound["id"]},
        {"audioEdit", {{"version", 1}, {"sourceDuration", 2}, {"segments", {segment}}}}}};
    write_canvas(DataLock(state), canvas);

    const auto transcribe = [&](const Json& asset, const Json& more = Json::object()) {
        Json body{{"action", "transcribe"}, {"requestId", new_uuid()}, {"assetId", asset["id"]}};
        body.update(more);
        return act(canvas, body);
    };
    std::string text;
    for (int i = 0; i < 100'001; ++i) text += "字";
    services.answer({{"json", {{"text", text}}}});
    EXPECT_EQ(transcribe(sound), (Answer{200, {{"text", text.substr(3)}}}));
    services.answer({{"json", {{"text", "b"}}}});
    EXPECT_EQ(transcribe(sound, {{"nodeId", "n"}}), (Answer{200, {{"text", "b"}}}));

    const Json requests = services.requests();
    EXPECT_EQ(requests[0]["target"], "/v1/audio/transcriptions");
    const Json& parts = requests[0]["parts"];
    EXPECT_EQ(parts[0], (Json{{"name", "model"}, {"text", "whisper"}}));
    EXPECT_EQ(parts[1],
        (Json{{"name", "file"}, {"fileName", sound["fileName"]}, {"contentType", "audio/wav"},
            {"base64", base64_encode(wav)}}));
    EXPECT_EQ(requests[1]["parts"][1]["fileName"], "edited-audio.wav");
    const auto edited = base64_decode(get_json_str(requests[1]["parts"][1], "base64"));
    EXPECT_EQ(support::levels_of(edited.value()), std::vector<std::int16_t>{2000});

    // As WAV the edit has 28 MB.
    const Json recording = store_canvas_asset(state, canvas,
        support::make_media("-f lavfi -i sine=d=161 -ar 8000 -c:a libopus -b:a 16k", "a.webm"), "audio/webm");
    Json& node = canvas["state"]["dataflow"]["nodes"][0];
    node["assetId"] = node["audioEdit"]["segments"][0]["sourceAssetId"] = recording["id"];
    node["audioEdit"]["sourceDuration"] = 161;
    node["audioEdit"]["segments"][0]["outPoint"] = 161;
    write_canvas(DataLock(state), canvas);
    services.answer({{"json", {{"text", "c"}}}});
    EXPECT_EQ(transcribe(recording, {{"nodeId", "n"}}), (Answer{200, {{"text", "c"}}}));
    const Json small = services.requests()[2]["parts"][1];
    EXPECT_EQ(small["fileName"], "edited-audio.m4a");
    EXPECT_EQ(small["contentType"], "audio/mp4");
    const auto bytes = base64_decode(get_json_str(small, "base64"));
    EXPECT_EQ(bytes.value().substr(4, 4), "ftyp");
    EXPECT_NEAR(bytes->size(), 160 * 8000, 200'000);

    EXPECT_EQ(transcribe(sound, {{"nodeId", "n"}, {"audioRevision", "0"}}),
        never_sent("音频编辑版本已变化，请重试"));
    EXPECT_EQ(transcribe(store_canvas_asset(state, canvas, "a", "video/mp4")), never_sent("音频无法读取"));
    const Json large
        = store_canvas_asset(state, canvas, std::string(25 * 1024 * 1024 + 1, ' '), "audio/mpeg");
    EXPECT_NE(transcribe(large).status, 200) << "it is no sound";
    EXPECT_EQ(services.requests().size(), 3u);

    // A long recording, with a picture on its cover.
    const std::string flac = support::make_media("-f lavfi -i anoisesrc=d=210:r=44100:a=0.5:seed=1 -f lavfi "
                                                 "-i color=red:s=64x64:d=0.04 -map 0 -map 1 -ac 2 "
                                                 "-disposition:v attached_pic -c:a flac -c:v png",
        "a.flac");
    ASSERT_GT(flac.size(), 25u << 20);
    services.answer({{"json", {{"text", "d"}}}});
    const Json long_sound = store_canvas_asset(state, canvas, flac, "audio/mpeg");
    EXPECT_EQ(transcribe(long_sound), (Answer{200, {{"text", "d"}}}));
    EXPECT_EQ(services.requests()[3]["parts"][1]["fileName"], "audio.m4a");

    services.answer({{"json", {{"text", " "}}}});
    EXPECT_EQ(transcribe(sound), (Answer{200, {{"text", ""}}})) << "nobody speaks in it";
}

/// Each part is paid by itself.
TEST_F(Transcripts, WriteDownInPartsWhatIsTooLongForAModel)
{
    const Json canvas = state.put_canvas();
    const Json sound = store_canvas_asset(state, canvas,
        support::make_media("-f lavfi -i anullsrc=d=1000 -ar 8000 -b:a 8k", "a.mp3"), "audio/mpeg");
    const char* const limit = "audio duration 1000 seconds is longer than 900 seconds which is the maximum";
    const Json too_long{{"status", 400}, {"json", {{"error", {{"message", limit}}}}}};
    const auto transcribe = [&](const std::vector<Json>& answers) {
        for (const Json& answer : answers) services.answer(answer);
        return act(canvas, {{"action", "transcribe"}, {"requestId", new_uuid()}, {"assetId", sound["id"]}});
    };
    const auto says = [](const char* text) { return Json{{"json", {{"text", text}}}}; };

    {
        const support::NoMediaTools none(state);
        const Json first{{"action", "transcribe"}, {"requestId", new_uuid()}, {"assetId", sound["id"]}};
        services.answer(too_long);
        EXPECT_EQ(act(canvas, first).body["code"], "MEDIA_TOOLS_REQUIRED") << "the user can get them";
        EXPECT_EQ(record(canvas, first)["status"], "failed") << "nothing was paid";
    }

    support::install_media_tools(state);
    services.forget();
    const Answer failure = transcribe({too_long, says("一"), {{"status", 503}}});
    EXPECT_EQ(failure,
        (Answer{502,
            {{"code", "UPSTREAM_UNCERTAIN"},
                {"error", "AI 接口 HTTP 503：服务暂不可用（前 1 段已转写，再次转写时不会重复收费）"}}}));
    EXPECT_EQ(transcribe({too_long, says("二"), says("三")}), (Answer{200, {{"text", "一\n二\n三"}}}));
    EXPECT_EQ(services.requests().size(), 6u);
    EXPECT_EQ(transcribe({says("四")}), (Answer{200, {{"text", "四"}}})) << "after a success it listens anew";

    support::Share share(state.data_root);
    if (!share.is_there) return; // this user cannot mount anything
    services.forget();
    const Json late = merge_json_values(says("五"), {{"delayMs", 500}});
    auto cut_off = std::async(std::launch::async, [&] { return transcribe({too_long, late}); });
    while (services.requests().size() < 2) std::this_thread::yield();
    share.go_away();
    EXPECT_EQ(cut_off.get().status, 400);
    share.come_back();
    EXPECT_EQ(transcribe({too_long, says("六"), says("七")}), (Answer{200, {{"text", "五\n六\n七"}}}));
}

/// A relay would cut the line before the whole is written down, and it would be paid for nothing.
TEST_F(Transcripts, WriteDownLongRecordingsInPartsAtOnce)
{
    support::install_media_tools(state);
    const Json canvas = state.put_canvas();
    const auto record_sound = [&](const char* seconds, const char* name, const char* type) {
        const std::string source = "-f lavfi -i anullsrc=d=" + std::string(seconds) + " -ar 8000 -b:a 8k";
        return store_canvas_asset(state, canvas, support::make_media(source, name), type);
    };
    const auto transcribe = [&](const Json& sound, const std::vector<const char*>& answers) {
        services.forget();
        for (const char* text : answers) services.answer({{"json", {{"text", text}}}});
        return act(canvas, {{"action", "transcribe"}, {"requestId", new_uuid()}, {"assetId", sound["id"]}});
    };
    EXPECT_EQ(transcribe(record_sound("1300", "a.mp3", "audio/mpeg"), {"一", "二", "三"}),
        (Answer{200, {{"text", "一\n二\n三"}}}));
    EXPECT_EQ(
        transcribe(record_sound("500", "a.webm", "audio/webm"), {"一"}), (Answer{200, {{"text", "一"}}}))
        << "it is only packed anew";

    // An older version has cut parts of 45 minutes, and one of two was paid.
    const Json sound = record_sound("2760", "a.mp3", "audio/mpeg");
    const Json part{canvas_asset_path(state, sound).filename(), "whisper", 2, 0};
    const auto id = parse_uuid(sha256_hex(part.dump()).substr(0, 32)).value();
    write_json_file(resolve_canvas_job_path(state, get_json_str(canvas, "id"), "dataflow-jobs", id),
        {{"status", "completed"}, {"result", {{"text", "一"}}}});
    EXPECT_EQ(transcribe(sound, {"二"}), (Answer{200, {{"text", "一\n二"}}}));
    EXPECT_EQ(services.requests().size(), 1u);
}

/// So many orders in a row meet one with nearly every recording, and it costs nothing.
TEST_F(Transcripts, GoOnAfterAMomentInWhichARelayIsBusy)
{
    support::install_media_tools(state);
    const Json canvas = state.put_canvas();
    const Json sound = store_canvas_asset(state, canvas,
        support::make_media("-f lavfi -i anullsrc=d=1300 -ar 8000 -b:a 8k", "a.mp3"), "audio/mpeg");
    const auto transcribe = [&](const std::vector<Json>& answers) {
        services.forget();
        for (const Json& answer : answers) services.answer(answer);
        return act(canvas, {{"action", "transcribe"}, {"requestId", new_uuid()}, {"assetId", sound["id"]}});
    };
    const auto says = [](const char* text) { return Json{{"json", {{"text", text}}}}; };
    const Json busy{{"status", 429}, {"json", {{"error", {{"message", "上游负载已饱和"}}}}}};
    EXPECT_EQ(transcribe({busy}).status, 400) << "the user is there, and may have chosen a wrong model";
    EXPECT_EQ(services.requests().size(), 1u);
    EXPECT_EQ(
        transcribe({says("一"), busy, says("二"), says("三")}), (Answer{200, {{"text", "一\n二\n三"}}}));
}

}
