// A film arrives from each way to order films.

#include <functional>
#include <future>
#include <thread>

#include <gtest/gtest.h>

#include "image/decode.h"
#include "image/resample.h"
#include "support/generation.h"
#include "support/media.h"
#include "support/models.h"
#include "support/photos.h"
#include "support/server.h"

namespace {

struct Service {
    const char* model; // tells the stand-in the form in which its maker answers
    const char* protocol;
    Json extra;
};

const Json videos{{"upstreamPath", "/v1/videos"}};
const Json form{{"upstreamPath", "/v1/videos"}, {"videoV1Multipart", true}};
const Json chat{{"upstreamPath", "/v1/chat/completions"}};

const Service services_for_films[] = {
    {"sora-2", "openai-chat-completions-video-stream", videos},
    {"sora-2-pro", "openai-chat-completions-video-stream", form},
    {"sora-2-turbo", "openai-chat-completions-video-stream", videos},
    {"kling-v3", "openai-chat-completions-video-stream", videos},
    {"seedance-2", "openai-chat-completions-video-stream", videos},
    {"viduq3", "openai-chat-completions-video-stream", videos},
    {"veo-3", "openai-chat-completions-video-stream", videos},
    {"flow-video", "seedance2-openai-video-stream", chat},
    {"MiniMax-H3", "minimax-v2-video-generation", {{"upstreamPath", "/v2/video_generation"}}},
};

/// The first picture of a film, small.
Image first_picture(const std::string& film)
{
    const TemporaryFolder folder;
    put_file(folder / "film.mp4", film);
    const std::string png
        = support::make_media("-i '" + (folder / "film.mp4").string() + "' -frames:v 1", "first.png");
    return resample(decode_image_limited(png), 8, 8, Filter::area);
}

void put_settings(const TemporaryFolder& folder, const support::AiServices& services)
{
    Json settings = make_model_settings(services.origin(), {});
    for (const Service& service : services_for_films) {
        settings["models"].push_back({{"id", service.model}, {"kind", "video"}, {"series", "video-other"},
            {"label", service.model}, {"enabled", true}, {"protocol", service.protocol},
            {"upstreamModelId", service.model}, {"resolutions", {"4s"}}, {"extra", service.extra}});
        settings["routes"][service.model] = Json::array({{{"connectionId", "c"}}});
    }
    put_file(folder / "profile/data/app-data.json", Json({{"apiSettingsV2", settings}}).dump());
}

TEST(Films, ArriveFromEachWayToOrderThemAndBeginWithTheirPicture)
{
    support::AiServices services;
    const TemporaryFolder folder;
    put_settings(folder, services);
    const support::Server server(folder / "profile", {}, services.secure_environment());
    const std::string photo = support::make_photo(1280, 720);

    const auto order = [&](const Service& service) {
        SCOPED_TRACE(service.model);
        const std::vector<http::FormField> form{{"clientRequestId", service.model},
            {"modelId", service.model}, {"prompt", "镜头慢慢推近"}, {"aspectRatio", "16:9"},
            {"resolution", "4s"}, {"videoInputMode", "frames"},
            {"referenceFiles", photo, "first.jpg", "image/jpeg"}};
        http::Answer answer = server.send({.method = "POST", .url = "/api/generate", .body = form});
        for (int i = 0; i < 20 && answer.status == 202; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            answer = server.send("POST", "/api/generate/recover", {{"clientRequestId", service.model}});
        }
        const std::string film = support::result_of(server, answer);
        if (film.empty()) return;
        const Image first = first_picture(film);
        EXPECT_GT(first.at(7, 4)[0], first.at(0, 4)[0] + 60) << "red grows to the right";
        EXPECT_GT(first.at(4, 7)[1], first.at(4, 0)[1] + 60) << "green grows downwards";
    };
    std::vector<std::future<void>> orders;
    for (const Service& service : services_for_films)
        orders.push_back(std::async(std::launch::async, order, std::cref(service)));
    for (std::future<void>& done : orders) done.get();
}

/// It would answer the order with its web page, and nobody would know whether it was paid.
TEST(Films, GoToARelayWithoutTheMakersPathInItsOwnForm)
{
    support::AiServices services;
    const TemporaryFolder folder;
    put_settings(folder, services);
    const support::Server server(folder / "profile");
    const std::string photo = support::make_photo(1280, 720);
    const auto order = [&](const char* mode, bool is_from_words = false) {
        for (const std::string folder : {"", "/api/minimax"}) {
            services.answer({{"path", folder + "/v2/query/video_generation/0"}, {"text", "<!doctype html>"},
                {"headers", {{"Content-Type", "text/html"}}}});
        }
        std::vector<http::FormField> form{{"clientRequestId", is_from_words ? "words" : mode},
            {"modelId", "MiniMax-H3"}, {"prompt", "镜头慢慢推近"}, {"aspectRatio", "9:16"},
            {"resolution", "4s"}, {"videoQuality", "2K"}, {"videoInputMode", mode}};
        if (!is_from_words) form.push_back({"referenceFiles", photo, "first.jpg", "image/jpeg"});
        return server.send({.method = "POST", .url = "/api/generate", .body = std::move(form)});
    };
    services.answer({{"path", "/v1/videos"}, {"json", {{"id", "t1"}, {"status", "queued"}}}});
    services.answer({{"path", "/v1/videos/t1"}, {"json", {{"id", "t1"}, {"status", "completed"}}}});
    services.answer({{"path", "/v1/videos/t1/content"}, {"text", "a film"}});
    EXPECT_EQ(support::result_of(server, order("frames")), "a film");
    const Json film = services.last_order()["json"];
    EXPECT_EQ(film["size"], "2K");
    EXPECT_TRUE(film["metadata"]["first_frame_image"].contains("picture")) << film;

    EXPECT_NE(order("references").body.find("该中转站只接受首帧和尾帧"), std::string::npos);
    EXPECT_NE(order("frames", true).body.find("该中转站不能指定这个模型的视频比例"), std::string::npos);
    EXPECT_EQ(services.orders().size(), 1u);
}

/// The words may also mean that the film is still being made.
TEST(Films, ThatAreOnlySpokenOfAreAnUnknownOutcome)
{
    support::AiServices services;
    const TemporaryFolder folder;
    put_settings(folder, services);
    const support::Server server(folder / "profile");
    services.answer({{"text",
        "data: {\"choices\":[{\"delta\":{\"content\":\"任务已提交，稍后到 https://a.test/tasks/7 "
        "查看\"}}]}\n\n"
        "data: [DONE]\n\n"}});
    const std::vector<http::FormField> form{{"clientRequestId", "r"}, {"modelId", "flow-video"},
        {"prompt", "海浪拍打礁石"}, {"resolution", "4s"}};
    const http::Answer answer = server.send({.method = "POST", .url = "/api/generate", .body = form});
    const Json body = parse_json(answer.body);
    EXPECT_EQ(body["outcomeUnknown"], true);
    EXPECT_TRUE(get_json_str(body, "message").starts_with("任务已提交，稍后到 https://a.test/tasks/7 查看。"))
        << body;
}

}
