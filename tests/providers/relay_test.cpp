// A user enters a relay, takes a model from its list and orders, without touching a setting. What he gives
// reaches the maker, or the order is refused before anything is paid.

#include <chrono>
#include <cmath>
#include <cstdio>
#include <thread>

#include <gtest/gtest.h>

#include "base/ids.h"
#include "base/text.h"
#include "image/decode.h"
#include "support/media.h"
#include "support/photos.h"
#include "support/places.h"
#include "support/server.h"

namespace {

using namespace std::chrono_literals;

const char* const prompt = "一座雪山";

const std::string folder = support::source_dir() + "/tests/support/ai_services/new_api/";
/// What the program tells the page of the relay's list. UPDATE_RELAY_LIST=1 in the environment writes it
/// anew.
const std::string told_file = folder + "told.json";
/// What the page makes of each name that is chosen there; its own test (relay-models.test.ts) writes it.
const std::string chosen_file = folder + "chosen.json";

/// What may be ordered from a model. All else is refused.
enum Orders : unsigned { words = 1, photo = 2, talk = 4, speech = 8, transcript = 16 };

struct Case {
    const char* model;
    const char* kind;
    unsigned orders;
    enum { has_shape, has_no_shape } shape = has_shape; // whether relays hand on "9:16" for a film
};

constexpr Case cases[] = {
    {"gpt-image-2", "image", words | photo},
    {"gpt-image-1.5", "image", words | photo},
    {"dall-e-3", "image", words},
    {"doubao-seedream-4-5-251128", "image", words | photo},
    {"doubao-seedream-5-0-260128", "image", words | photo},
    {"qwen-image-plus", "image", words},
    {"qwen-image-2.0", "image", words | photo},
    {"qwen-image-edit-plus", "image", photo},
    {"z-image-turbo", "image", words},
    {"wan2.6-t2i", "image", words},
    {"wan2.6-image", "image", photo},
    {"wan2.7-image-pro", "image", words | photo},
    {"gemini-3-pro-image-preview", "image", words | photo},
    {"gemini-2.5-flash-image", "image", words | photo},
    {"nano-banana-2", "image", words | photo},
    {"flux-kontext-pro", "image", words | photo},
    {"flux-2-pro", "image", words | photo},
    {"grok-imagine-image", "image", words},
    {"imagen-4.0-generate-001", "image", words},

    {"sora-2", "video", words | photo},
    {"sora-2-pro", "video", words | photo},
    {"veo-3.1-generate-preview", "video", words | photo},
    {"veo3.1-fast", "video", words | photo},
    {"kling-v3", "video", words | photo},
    {"viduq3-pro", "video", words | photo, Case::has_no_shape},
    {"MiniMax-Hailuo-2.3", "video", words | photo, Case::has_no_shape},
    {"doubao-seedance-2-0-260128", "video", words | photo},
    {"wan2.6-t2v", "video", words},
    {"wan2.6-i2v", "video", photo},
    {"wan2.5-i2v-preview", "video", photo},

    {"speech-2.6-hd", "audio", speech},
    {"speech-2.8-hd", "audio", speech},
    {"tts-1", "audio", speech},
    {"gpt-4o-mini-tts", "audio", speech},
    {"whisper-1", "audio", transcript},
    {"gpt-4o-transcribe", "audio", transcript},

    {"gpt-5.2", "chat", talk},
    {"grok-4", "chat", talk},
    {"qwen3-max", "chat", talk},
    {"doubao-seed-1-8-251228", "chat", talk},
    {"claude-opus-4-6", "chat", talk},
    {"gemini-3-pro-preview", "chat", talk},
    {"deepseek-v3.2", "chat", talk},
    {"kimi-k2.5", "chat", talk},
    {"glm-4.7", "chat", talk},
};

void PrintTo(const Case& wanted, std::ostream* out)
{
    *out << wanted.model;
}

/// The program of a user who has a relay and nothing else.
struct Relay : testing::Test {
    Relay()
        : server(std::vector<std::string>{}, services.secure_environment())
    {
        send("POST", "/api/admin/v2/connections",
            {{"id", "relay"}, {"name", "中转站"}, {"baseUrl", services.relay_origin()},
                {"apiKey", "sk-secret"}, {"authMode", "bearer"}, {"enabled", true}});
        canvas = send("POST", "/api/ai-canvases", Json::object())["canvas"];
    }

    Json send(const std::string& method, const std::string& path, const Json& body = nullptr)
    {
        const http::Answer answer = body.is_null() ? server.get(path) : server.send(method, path, body);
        EXPECT_LT(answer.status, 300) << method << " " << path << " " << answer.body;
        return parse_json(answer.body);
    }

    Json all_models() { return send("GET", "/api/admin/v2/settings")["models"]; }

    std::string canvas_path() const { return "/api/ai-canvases/" + get_json_str(canvas, "id"); }

    /// Takes the model from the list and switches it on. Null when the page has made something else of it.
    Json take(const Case& wanted)
    {
        const Json chosen = parse_json(file_text(chosen_file));
        send("POST", "/api/admin/v2/models/batch-save", {{"models", chosen.at(wanted.model)}});
        for (const Json& model : all_models()) {
            if (get_json_str(model, "upstreamModelId") != wanted.model || model["kind"] != wanted.kind)
                continue;
            if (!get_json_flag(model, "enabled"))
                send("PATCH", "/api/admin/v2/models/" + get_json_str(model, "id"), {{"enabled", true}});
            return model;
        }
        return nullptr;
    }

    /// Orders a picture or a film as a card does, and returns it; empty when the order was refused for free.
    std::string generate(
        const Json& model, const char* shape, const std::string& given, const std::string& length)
    {
        const std::string id = new_uuid();
        std::vector<http::FormField> form{{"modelId", model["id"]}, {"clientRequestId", id},
            {"prompt", prompt}, {"canvasEditMode", "auto"}, {"aspectRatio", shape}, {"resolution", length},
            {"quantity", "1"}};
        if (model["kind"] == "video") form.push_back({"videoInputMode", "frames"});
        if (!given.empty()) form.push_back({"referenceFiles", given, "photo.jpg", "image/jpeg"});
        const auto recover
            = [&] { return server.send("POST", "/api/generate/recover", {{"clientRequestId", id}}); };

        http::Answer answer
            = server.send({.method = "POST", .url = "/api/generate", .body = std::move(form)});
        const auto is_running = [&] {
            const Json body = parse_json(answer.body);
            return get_json_str(body, "state") == "pending" && !get_json_flag(body, "outcomeUnknown");
        };
        for (int i = 0; i < 300 && is_running(); ++i) {
            std::this_thread::sleep_for(100ms);
            answer = recover();
        }
        const Json body = parse_json(answer.body);
        const Json& generation = get_json_member(body, "generation");
        for (const Json& asset : get_json_array(generation, "assets")) {
            if (asset["kind"] == "output") return file_text(server.data_root() / asset["filePath"]);
        }
        told = answer.body;
        const bool is_over = get_json_str(generation, "status") == "failed"
            || ((answer.status == 400 || answer.status == 422) && recover().status == 404);
        EXPECT_TRUE(is_over) << "this isn't told as refused: " << answer.status << " " << told;
        return "";
    }

    /// What the one maker got who was asked, once the result is there; null when nothing was to arrive.
    Json check(const std::string& result, bool arrives, std::size_t pictures)
    {
        const Json paid = services.paid();
        services.forget();
        EXPECT_EQ(!result.empty(), arrives) << told;
        EXPECT_EQ(paid.size(), arrives ? 1u : 0u) << "what was paid: " << paid;
        if (!arrives || paid.size() != 1) return nullptr;
        const Json& order = paid[0][paid[0].contains("parts") ? "parts" : "json"];
        EXPECT_NE(order.dump().find(prompt), std::string::npos) << order;
        EXPECT_EQ(count_pictures(order), pictures) << "what the maker got: " << order;
        return order;
    }

    static std::size_t count_pictures(const Json& order)
    {
        if (order.contains("picture")) return 1;
        std::size_t count = 0;
        if (order.is_structured()) {
            for (const Json& member : order) count += count_pictures(member);
        }
        return count;
    }

    /// What cards are told of the model. They offer as many pictures as it takes.
    Json read_offer(const Case& wanted, const Json& model)
    {
        const Json lists = send("GET", "/api/ai-canvases/dataflow-models");
        const Json* const offer = find_by_id(lists["models"], get_json_str(model, "id"));
        EXPECT_TRUE(offer);
        if (!offer) return nullptr;
        EXPECT_EQ(offer->at("/pictures/least"_json_pointer) == 0, bool(wanted.orders & words)) << *offer;
        EXPECT_EQ(offer->at("/pictures/most"_json_pointer) != 0, bool(wanted.orders & photo)) << *offer;
        return *offer;
    }

    /// Whether a picture is what users call "1K", "2K" or "4K".
    static void expect_size(const std::string& picture, const std::string& resolution)
    {
        if (picture.empty()) return;
        const ImageSize size = read_image_size(picture, UINT64_MAX);
        const double side = std::sqrt(double(size.width) * size.height);
        EXPECT_EQ(side < 1500 ? "1K" : side < 2400 ? "2K" : "4K", resolution) << side;
    }

    void order_pictures(const Case& wanted, const Json& model)
    {
        const Json offer = read_offer(wanted, model);
        const std::string given = wanted.orders & words ? "" : support::make_photo(1200, 900);
        for (const std::string resolution : offer["resolutions"]) {
            const std::string picture = generate(model, "auto", given, resolution);
            const Json order = check(picture, true, !given.empty());
            expect_size(picture, resolution);
            const bool is_marked = std::string_view(wanted.model).starts_with("doubao-"); // unless told
            EXPECT_TRUE(!is_marked || get_json_member(order, "watermark") == false) << order;
        }
        const std::string smallest = offer["resolutions"][0];
        const Json shapes = offer.value("shapes", Json{"9:16"});
        if (given.empty() && !shapes.empty()) {
            const std::string shape = shapes.back();
            const std::string picture = generate(model, shape.c_str(), "", smallest);
            check(picture, true, 0);
            expect_size(picture, smallest);
            unsigned width = 0, height = 1;
            std::sscanf(shape.c_str(), "%u:%u", &width, &height);
            const ImageSize size = picture.empty() ? ImageSize{1, 1} : read_image_size(picture, UINT64_MAX);
            EXPECT_NEAR(std::log(double(size.width) / size.height), std::log(double(width) / height), 0.03);
        }
        const std::string other = given.empty() ? support::make_photo(1200, 900) : "";
        check(generate(model, "auto", other, smallest), given.empty() && (wanted.orders & photo), 1);
    }

    void order_films(const Case& wanted, const Json& model)
    {
        // Not the first, which relays may fill in by themselves.
        const Json offer = read_offer(wanted, model);
        if (wanted.orders & words) {
            EXPECT_EQ(!offer["shapes"].empty(), wanted.shape == Case::has_shape) << offer;
        }
        const Json& lengths = offer["resolutions"];
        const std::string length = lengths[lengths.size() > 1 ? 1 : 0];
        const auto check_length = [&](const Json& film) {
            if (film.is_null() || length == "默认") return;
            EXPECT_EQ(film["seconds"].dump() + "s", length);
        };
        const Json film = check(generate(model, "9:16", "", length), wanted.orders & words, 0);
        check_length(film);
        if (!film.is_null() && wanted.shape == Case::has_shape) {
            const std::string& shape = get_json_str(film, film.contains("ratio") ? "ratio" : "size");
            unsigned width = 0, height = 0;
            EXPECT_EQ(std::sscanf(shape.c_str(), "%u%*c%u", &width, &height), 2) << shape;
            EXPECT_LT(width, height);
        }
        check_length(
            check(generate(model, "auto", support::make_photo(1200, 900), length), wanted.orders & photo, 1));
    }

    void order_speech(const Json& model)
    {
        const auto speak = [&](const Json& voice) {
            const Json node{{"id", "n"}, {"kind", "ai-tts"}, {"modelId", model["id"]}, {"prompt", prompt},
                {"data", voice}};
            Json state = canvas["state"];
            state["dataflow"]["nodes"] = {node};
            canvas = send(
                "PATCH", canvas_path(), {{"revision", canvas["revision"]}, {"state", state}})["canvas"];
            return act({{"action", "speech"}, {"nodeId", "n"}});
        };
        check(speak(Json::object()).contains("asset") ? "a sound" : "", true, 0);
        if (get_json_str(model, "upstreamModelId").starts_with("speech-")) return;
        const Json refusal = speak({{"voiceId", "male-qn-badao"}});
        EXPECT_NE(get_json_str(refusal, "error").find("请在“手填 ID”中填写：alloy、"), std::string::npos)
            << refusal;
        EXPECT_EQ(services.paid().size(), 0u);
    }

    void order_transcript()
    {
        const std::vector<http::FormField> form{{"file", support::make_wav({9, 9}), "a.wav", "audio/wav"}};
        const http::Answer upload
            = server.send({.method = "POST", .url = canvas_path() + "/assets", .body = form});
        const Json sound = parse_json(upload.body)["asset"];
        const Json answer = act({{"action", "transcribe"}, {"assetId", sound["id"]}});
        EXPECT_FALSE(get_json_str(answer, "text").empty()) << answer;
        EXPECT_EQ(services.paid().size(), 1u);
    }

    Json act(Json action)
    {
        action["requestId"] = new_uuid();
        told = server.send("POST", canvas_path() + "/media", action).body;
        return parse_json(told);
    }

    void order_talk()
    {
        const Json message{{"role", "user"}, {"content", prompt}};
        told = server.send("POST", canvas_path() + "/assistant", {{"messages", {message}}}).body;
        check(get_json_str(parse_json(told), "reply"), true, 0);
    }

    support::AiServices services;
    support::Server server;
    Json canvas;
    std::string told; // by the program, when nothing came
};

struct RelayModel : Relay, testing::WithParamInterface<Case> { };

TEST_P(RelayModel, ArrivesAsOrdered)
{
    const Case& wanted = GetParam();
    const Json model = take(wanted);
    ASSERT_FALSE(model.is_null()) << "no model for " << wanted.kind << " comes of this name";
    if (wanted.kind == std::string("image")) order_pictures(wanted, model);
    if (wanted.kind == std::string("video")) order_films(wanted, model);
    if (wanted.orders & speech) order_speech(model);
    if (wanted.orders & transcript) order_transcript();
    if (wanted.orders & talk) order_talk();
}

std::string name_case(const testing::TestParamInfo<Case>& info)
{
    std::string name = info.param.model;
    std::ranges::replace_if(name, [](char c) { return !is_alphanumeric(c); }, '_');
    return name;
}

INSTANTIATE_TEST_SUITE_P(Names, RelayModel, testing::ValuesIn(cases), name_case);

/// The page's test starts from these files, so they have to be true.
TEST_F(Relay, ListIsToldToThePage)
{
    Json told = send("POST", "/api/admin/v2/connections/relay/models", Json::object());
    told["known"] = Json::array();
    for (const Json& model : all_models()) {
        // New films get the lengths of those that are built in.
        if (get_json_str(model, "kind") == "video"
            || is_json_value_in_list(get_json_member(model, "upstreamModelId"), told["models"])) {
            told["known"].push_back(model);
        }
    }
    if (std::getenv("UPDATE_RELAY_LIST")) put_file(told_file, told.dump(2) + "\n");
    EXPECT_EQ(parse_json(file_text(told_file)), told);
    EXPECT_EQ(told["models"].size(), std::size(cases));
}

}
