// Google's pictures, inside the answer: drafts first, then the one that was ordered.

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "base/hash.h"
#include "file_store.h"
#include "image/decode.h"
#include "pictures.h"
#include "protocols.h"

namespace {

// A shape by the name that orders use, with its pixels at the 1K resolution. Other resolutions are
// scaled from these.
struct Shape {
    const char* name;
    PictureSize at_1k; // not quite of that shape
};

// The order counts: find_size falls back on the first entry and compares a sent picture with the
// first ten only. The last four, from 4:1 to 1:8, are had only by name, so a new shape must go on
// the right side of that border.
constexpr Shape shapes[] = {{"1:1", {1024, 1024}}, {"3:2", {1232, 816}}, {"2:3", {816, 1232}},
    {"4:3", {1200, 896}}, {"3:4", {896, 1200}}, {"5:4", {1136, 896}}, {"4:5", {896, 1136}},
    {"16:9", {1376, 768}}, {"9:16", {768, 1376}}, {"21:9", {1584, 672}}, {"4:1", {2048, 512}},
    {"1:4", {512, 2048}}, {"8:1", {3072, 384}}, {"1:8", {384, 3072}}};

double ratio(const Shape& shape)
{
    return double(shape.at_1k.width) / shape.at_1k.height;
}

/// Without a wish the shape follows the picture that was sent.
PictureSize find_size(const std::string& wish, const std::string& resolution, std::string_view picture)
{
    // The wish is a std::string, so this compares the text of the names and not their pointers.
    const Shape* shape = std::ranges::find(shapes, wish, &Shape::name);
    // An unknown name ends as 1:1 even if a picture was sent, because the picture is asked only
    // when the wish is empty.
    if (shape == std::end(shapes)) shape = &shapes[0];
    if (wish.empty() && !picture.empty()) {
        const ImageSize size = read_image_size(picture);
        const double wanted = double(size.width) / size.height;
        // The logarithm makes too wide and too narrow by the same factor equally far. A picture of
        // 1000x800 has 1.25: 5:4 stands at 1.268 and is 0.014 away, 4:3 at 1.339 and 0.069 away,
        // so 5:4 is taken.
        shape = &*std::ranges::min_element(std::begin(shapes), std::begin(shapes) + 10, {},
            [&](const Shape& other) { return std::abs(std::log(ratio(other) / wanted)); });
    }
    // The root turns an area into a factor for the sides: four times 1024 * 1024 pixels give 2,
    // and 1376x768 becomes 2752x1536. Fractions of a pixel are cut off.
    const double scale = std::sqrt(pixels_of_resolution(resolution == "512" ? "0.5" : resolution)) / 1024;
    return {std::uint32_t(shape->at_1k.width * scale), std::uint32_t(shape->at_1k.height * scale)};
}

Json show(const Image& picture)
{
    // The media type is read from the encoded bytes, so it follows whatever format encode_picture
    // has chosen.
    const std::string bytes = encode_picture(picture);
    return {{"mimeType", image_media_type(bytes)}, {"data", base64_encode(bytes)}};
}

http::Response generate(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    std::string prompt, reference;
    // Of several texts the last one counts, of several pictures the first.
    for (const Json& part : order.at("/contents/0/parts"_json_pointer)) {
        if (part.contains("text")) prompt = part["text"];
        if (part.contains("inlineData") && reference.empty())
            reference = base64_decode(get_json_str(part["inlineData"], "data")).value();
    }
    const Json& config = get_json_object(get_json_object(order, "generationConfig"), "imageConfig");
    const PictureSize size
        = find_size(get_json_str(config, "aspectRatio"), get_json_str(config, "imageSize"), reference);
    const Image picture
        = reference.empty() ? draw_picture(prompt, size) : edit_picture(prompt, reference, nullptr, size);
    take_time(state, 1);
    // The draft is drawn from the prompt alone, even when the order edits a picture. It is marked
    // as a thought and comes before the real picture, which must stay the last part: ask_google in
    // new_api/pictures.cpp takes the last one.
    const Json draft = show(draw_picture(prompt, {256, 256}));
    return http::json(200,
        {{"candidates",
             {{{"content",
                   {{"role", "model"},
                       {"parts",
                           {{{"text", "I plan the light first"}, {"thought", true}},
                               {{"inlineData", draft}, {"thought", true}},
                               {{"inlineData", show(picture)}, {"thoughtSignature", "c2lnbmF0dXJl"}}}}}},
                 {"finishReason", "STOP"}, {"index", 0}}}},
            {"usageMetadata", {{"totalTokenCount", 1400}}}, {"responseId", "r1"}});
}

http::Response interact(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    std::string prompt, reference;
    // Here the items carry their data directly, without an inlineData around it. Again the last
    // text and the first picture count.
    for (const Json& part : order.at("input")) {
        if (part.contains("text")) prompt = part["text"];
        if (part.contains("data") && reference.empty())
            reference = base64_decode(get_json_str(part, "data")).value();
    }
    const Json& format = get_json_object(order, "response_format");
    const PictureSize size
        = find_size(get_json_str(format, "aspect_ratio"), get_json_str(format, "image_size"), reference);
    const Image picture
        = reference.empty() ? draw_picture(prompt, size) : edit_picture(prompt, reference, nullptr, size);
    take_time(state, 1);
    // Kept in a variable because the answer takes the type and the data from it separately, and
    // the picture should be encoded once.
    const Json shown = show(picture);
    return http::json(200,
        {{"id", "int_1"}, {"status", "completed"},
            {"steps",
                {{{"type", "thought"}, {"summary", Json::array()}},
                    {{"type", "model_output"},
                        {"content",
                            {{{"type", "image"}, {"mime_type", shown["mimeType"]},
                                {"data", shown["data"]}}}}}}}});
}

http::Response list_models(AppState&, const http::Request& request)
{
    Json models = Json::array();
    for (const char* id : {"gemini-3-pro-image", "gemini-3.1-flash-image", "gemini-2.5-flash-image"}) {
        models.push_back({{"name", std::string("models/") + id}, {"displayName", id},
            {"supportedGenerationMethods", {"generateContent"}}});
    }
    // Without a size of the page there is more than fits on the first.
    Json reply{{"models", models}};
    // Only the presence of pageSize matters, not its number: with it all three models come at once
    // and without a token.
    if (!request.query("pageSize")) {
        reply["models"] = Json::array({models[0]});
        reply["nextPageToken"] = "2";
    }
    return http::json(200, reply);
}

}

std::vector<http::Route> google()
{
    // {call} stands for the model and the method together, as in NAME:generateContent. generate
    // doesn't read it and answers alike for all models.
    return {
        {"POST", "/v1beta/models/{call}", generate},
        {"POST", "/v1beta/interactions", interact},
        {"GET", "/v1beta/models", list_models},
    };
}
