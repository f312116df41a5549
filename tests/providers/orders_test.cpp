// Every picture that the page offers is ordered so that the real service takes it: the stand-in refuses what
// that one refuses.

#include <cmath>
#include <cstdio>
#include <future>
#include <memory>

#include <gtest/gtest.h>

#include "base/error.h"
#include "image/decode.h"
#include "image/resample.h"
#include "providers/submit.h"
#include "support/app_data.h"
#include "support/generation.h"
#include "support/models.h"
#include "support/photos.h"
#include "support/server.h"
#include "support/state.h"

namespace {

/// Models that take the same sizes.
struct Family {
    const char* model;
    const char* protocol;
    std::vector<std::string> resolutions;
    std::vector<std::string> shapes = {}; // those it knows; without any it makes all of them
    enum { own, like_the_one_before, none } pictures = own; // which ones it takes beside words
};

const std::vector<std::string> google_shapes{
    "1:1", "2:3", "3:2", "3:4", "4:3", "4:5", "5:4", "9:16", "16:9", "21:9"};

const Family families[] = {
    {"gpt-image-2", "openai-v1-images-generations", {"1K", "2K", "4K"}},
    {"gpt-image-1", "openai-v1-images-generations", {"1K"}, {"1:1", "3:2", "2:3"},
        Family::like_the_one_before},
    {"gemini-3-pro-image", "google-v1beta-image", {"1K", "2K", "4K"}, google_shapes},
    {"gemini-2.5-flash-image", "google-v1beta-image", {"1K"}, google_shapes, Family::like_the_one_before},
    {"gemini-3.1-flash-image", "google-interactions-image", {"1K", "2K", "4K"}, google_shapes,
        Family::like_the_one_before},
    {"doubao-seedream-5-0-pro-260628", "volcengine-seedream-image", {"1K", "2K"}},
    {"qwen-image-2.0", "dashscope-native-image", {"1K", "2K"}},
    {"qwen-image-plus", "dashscope-native-image", {"1K", "2K"}, {"16:9", "4:3", "1:1", "3:4", "9:16"},
        Family::none},
    {"wan2.7-image-pro", "dashscope-native-image", {"1K", "2K", "4K"}},
    {"flux-2-pro", "bfl-flux2-image", {"1K", "2K"}},
};

/// Sold by a relay, which lacks the paths of their makers.
const Family relay_families[] = {
    {"relay-doubao-seedream-4-5-251128", "volcengine-seedream-image", {"2K"}},
    {"relay-qwen-image-2.0", "openai-v1-images-generations", {"1K"}},
    {"relay-wan2.6-image", "dashscope-native-image", {"1K"}},
    {"relay-flux-2-pro", "bfl-flux2-image", {"1K"}},
};

/// What a node offers.
const char* const shapes[] = {"auto", "1:1", "4:3", "3:4", "3:2", "2:3", "5:4", "4:5", "16:9", "9:16",
    "16:10", "10:16", "2:1", "1:2", "21:9", "9:21", "1:1.414", "1.414:1", "1.618:1", "1:1.618"};

double read_shape(const std::string& text)
{
    double width = 0, height = 1;
    char between = 0;
    std::sscanf(text.c_str(), "%lf%c%lf", &width, &between, &height);
    return width / height;
}

/// How far apart two shapes are, whichever is the longer one.
double distance(double shape, double other)
{
    return std::abs(std::log(shape / other));
}

/// Settings with every family. Google and the relay have addresses of their own.
Json make_settings(const support::AiServices& services)
{
    std::vector<std::pair<std::string, std::string>> models;
    for (const Family& family : families) models.emplace_back(family.model, family.protocol);
    for (const Family& family : relay_families) models.emplace_back(family.model, family.protocol);
    Json settings = make_model_settings(services.origin(), models);
    Json google = settings["connections"][0], relay = google;
    google.update({{"id", "google"}, {"baseUrl", services.google_origin()}});
    relay.update({{"id", "relay"}, {"baseUrl", services.relay_origin()}});
    for (Json* other : {&google, &relay}) settings["connections"].push_back(std::move(*other));
    for (Json& model : settings["models"]) {
        model["resolutions"] = {"1K", "2K", "4K"};
        const std::string& id = get_json_str(model, "id");
        if (id.starts_with("gemini-")) settings["routes"][id][0]["connectionId"] = "google";
        if (id.starts_with("relay-")) {
            settings["routes"][id][0]["connectionId"] = "relay";
            model["upstreamModelId"] = id.substr(id.find('-') + 1);
        }
    }
    return settings;
}

/// The size that an order names, or its shape where the service has sizes of its own: "1024x768", "3:2".
std::string ordered_size(const Json& request)
{
    const Json& order = request["json"];
    if (order.contains("width")) return order["width"].dump() + "x" + order["height"].dump();
    const std::string* const text = find_json_text(order,
        {"/size", "/parameters/size", "/generationConfig/imageConfig/aspectRatio",
            "/response_format/aspect_ratio"});
    return text ? *text : "";
}

/// What a resolution stands for. Some families have one size for several.
bool is_as_large_as(const std::string& size, const std::string& resolution, const Family& family)
{
    const std::size_t between = size.find_first_of("x*");
    if (between == std::string::npos || !family.shapes.empty()) return true;
    const double pixels = std::stod(size) * std::stod(size.substr(between + 1)) / (1024 * 1024);
    if (resolution == "1K") return pixels > 0.85 && pixels < 1.2;
    if (resolution == "2K") return pixels > 3.4 && pixels < 4.5;
    return pixels > 5.8;
}

struct Orders : testing::Test {
    Orders()
    {
        for (const std::string& variable : services.secure_environment()) {
            const std::size_t end = variable.find('=');
            setenv(variable.substr(0, end).c_str(), variable.substr(end + 1).c_str(), 1);
        }
        put_app_data(state, {{"apiSettingsV2", make_settings(services)}});
    }
    ~Orders()
    {
        for (const char* variable : {"SSL_CERT_FILE", "LUMETRA_PROVIDER_HOSTS"}) unsetenv(variable);
    }

    support::AiServices services;
    TestState state;
};

TEST_F(Orders, OfPicturesFromWordsHaveTheNearestSizeThatTheModelMakes)
{
    services.answer({{"isStrict", true}, {"times", 10'000}, {"json", {{"id", "t"}}}});
    for (const Family& family : families) {
        for (const std::string& resolution : family.resolutions) {
            for (const std::string shape : shapes) {
                SCOPED_TRACE(std::string(family.model) + " " + shape + " " + resolution);
                const UpstreamRoute route = resolve_upstream_route(state, family.model);
                const Json journal{
                    {"prompt", "一座雪山"}, {"aspectRatio", shape}, {"resolution", resolution}};
                GenerationFiles files;
                try {
                    submit_generation_upstream(files, state, route, journal);
                } catch (const ApiError& error) {
                    ADD_FAILURE() << error.message();
                    continue;
                }
                const std::string size = ordered_size(services.last_order());
                if (shape == "auto") {
                    // A name of the resolution, a size of that many pixels, or at 1K what the model likes.
                    EXPECT_TRUE(size != "auto" || resolution == "1K");
                    EXPECT_TRUE(is_as_large_as(size, resolution, family)) << size;
                    continue;
                }
                double nearest = 0;
                if (!family.shapes.empty()) {
                    nearest = 9;
                    for (const std::string& known : family.shapes)
                        nearest = std::min(nearest, distance(read_shape(known), read_shape(shape)));
                }
                EXPECT_LE(distance(read_shape(size), read_shape(shape)), nearest + 0.015) << size;
                EXPECT_TRUE(is_as_large_as(size, resolution, family)) << size;
            }
        }
    }
}

struct Photo {
    std::uint32_t width;
    std::uint32_t height;
};

/// How many pixels the picture has that went to the service.
double count_sent_pixels(const Json& order)
{
    if (order.contains("picture"))
        return order["picture"][0].get<double>() * order["picture"][1].get<double>();
    double most = 0;
    if (order.is_structured()) {
        for (const Json& member : order) most = std::max(most, count_sent_pixels(member));
    }
    return most;
}

/// A mask as the page draws it: clear where something may change, in the right half.
std::string draw_mask(const Photo& photo)
{
    Image mask(photo.width, photo.height, 0xFFFFFFFF);
    const std::uint32_t left = photo.width * 6 / 10, width = photo.width * 3 / 10;
    const std::vector<std::uint8_t> clear(std::size_t(width) * 4);
    for (std::uint32_t y = photo.height * 3 / 10; y < photo.height * 7 / 10; ++y)
        std::ranges::copy(clear, mask.at(left, y));
    return encode_png(mask);
}

/// The colours of make_photo tell each place; a model paints them nearly as they were.
void expect_untouched(const Image& small, std::uint32_t right)
{
    for (std::uint32_t y = 0; y < small.height(); ++y) {
        for (std::uint32_t x = 0; x < right; ++x) {
            const std::uint8_t* const pixel = small.at(x, y);
            ASSERT_NEAR(pixel[0], 66 + (x + 0.5) * 150 / small.width(), 14) << x << " " << y;
            ASSERT_NEAR(pixel[1], 66 + (y + 0.5) * 150 / small.height(), 14) << x << " " << y;
        }
    }
}

/// The program with all families and a canvas.
struct PhotoOrders : testing::Test {
    PhotoOrders()
    {
        put_file(
            folder / "profile/data/app-data.json", Json({{"apiSettingsV2", make_settings(services)}}).dump());
        server = std::make_unique<support::Server>(
            folder / "profile", std::vector<std::string>{}, services.secure_environment());
        const http::Answer answer = server->send("POST", "/api/ai-canvases", Json::object());
        canvas = parse_json(answer.body).at("/canvas/id"_json_pointer);
    }

    /// The photo as it lies on the canvas.
    std::string put_on_canvas(const Photo& photo)
    {
        return put_on_canvas(support::make_photo(photo.width, photo.height), "image/jpeg");
    }
    std::string put_on_canvas(std::string file, const char* type)
    {
        const std::string path = "/api/ai-canvases/" + canvas + "/assets";
        const std::vector<http::FormField> form{{"file", std::move(file), "IMG_0001", type}};
        const http::Answer answer = server->send({.method = "POST", .url = path, .body = form});
        EXPECT_EQ(answer.status, 201) << answer.body;
        return server
            ->get(path + "/" + parse_json(answer.body).at("/asset/id"_json_pointer).get<std::string>())
            .body;
    }

    /// Orders and returns the finished picture; an empty one when there is none.
    Image order(std::vector<http::FormField> form)
    {
        form.push_back({"prompt", "加上一轮太阳"});
        const std::string result = support::result_of(
            *server, server->send({.method = "POST", .url = "/api/generate", .body = std::move(form)}));
        return result.empty() ? Image() : decode_image_limited(result);
    }

    /// Changes the right half of the photo, by a mask where the model takes one.
    void edit(const Family& family, const Photo& photo, const std::string& stored, const std::string& mask)
    {
        const std::string shape = std::to_string(photo.width) + ":" + std::to_string(photo.height);
        SCOPED_TRACE(shape + " " + family.model);
        const bool takes_mask = std::string_view(family.model).starts_with("gpt-image");
        std::vector<http::FormField> form{{"modelId", family.model}, {"aspectRatio", shape},
            {"resolution", "1K"}, {"referenceFiles", stored, "source.png", "image/png"}};
        if (takes_mask) form.push_back({"canvasNodeMask", mask, "mask.png", "image/png"});
        const Image result = order(std::move(form));
        if (result.empty()) return;

        const std::uint32_t width = result.width(), height = result.height();
        EXPECT_LT(distance(double(width) / height, read_shape(shape)), 0.01) << width << "x" << height;
        expect_untouched(resample(result, 20, 10, Filter::area), 11);
        const std::uint8_t* const marked = result.at(width * 3 / 4, height / 2);
        EXPECT_TRUE(!takes_mask || marked[0] > marked[1] + 80) << "a red sun belongs there";
    }

    TemporaryFolder folder;
    support::AiServices services;
    std::unique_ptr<support::Server> server;
    std::string canvas;
};

TEST_F(PhotoOrders, OfEditsBringTheWholePictureBackInItsShape)
{
    const Photo photos[]
        = {{4032, 3024}, {6000, 4000}, {10320, 7740}, {600, 400}, {3600, 1200}, {5000, 1000}};
    for (const Photo& photo : photos) {
        const std::string stored = put_on_canvas(photo), mask = draw_mask(photo);
        const bool is_large = photo.width >= 6000; // and takes seconds
        std::vector<std::future<void>> edits;
        for (const Family& family : families) {
            if (family.pictures == Family::none || (is_large && family.pictures != Family::own)) continue;
            edits.push_back(std::async(std::launch::async, [&] { edit(family, photo, stored, mask); }));
        }
        for (std::future<void>& done : edits) done.get();
        const double needed = std::min(double(photo.width) * photo.height, 0.9e6);
        for (const Json& order : services.orders())
            EXPECT_GE(count_sent_pixels(order), needed) << photo.width << " " << order["target"];
        services.forget();
    }
}

TEST_F(PhotoOrders, OfEditsAtARelayDoSo)
{
    for (const Photo& photo : {Photo{5600, 4200}, {600, 400}}) {
        const std::string stored = put_on_canvas(photo);
        for (const Family& family : relay_families) edit(family, photo, stored, "");
    }
}

TEST_F(PhotoOrders, TakeAPictureAsReference)
{
    const std::string stored = put_on_canvas({600, 400});
    const Json offered = parse_json(server->get("/api/ai-canvases/dataflow-models").body)["models"];
    for (const Family& family : families) {
        if (family.pictures == Family::none) continue;
        for (const std::string& resolution : family.resolutions) {
            const Json& edits_at_4k = get_json_member(*find_by_id(offered, family.model), "editsAt4K");
            if (resolution == "4K" && edits_at_4k == false) continue;
            SCOPED_TRACE(family.model + (" " + resolution));
            order({{"modelId", family.model}, {"aspectRatio", "auto"}, {"resolution", resolution},
                {"referenceFiles", stored, "source.png", "image/png"}});
        }
    }
}

TEST_F(PhotoOrders, AreOfPicturesThatTheCanvasTakesBack)
{
    const std::string stored = put_on_canvas({6000, 4000});
    EXPECT_GT(stored.size(), 50u << 20) << "a camera's grain";
    EXPECT_EQ(put_on_canvas(stored, "image/png").size(), stored.size());
}

}
