// What becomes of an order for a picture on its way to each maker: fields that he has no place for get lost.

#include <cmath>

#include "../file_store.h"
#include "../pictures.h"
#include "base/hash.h"
#include "base/text.h"
#include "ways.h"

namespace {

/// The fields of a picture's JSON that the relay hands on.
constexpr const char* known_fields[] = {"model", "prompt", "n", "size", "quality", "response_format", "style",
    "user", "background", "moderation", "output_format", "output_compression", "partial_images", "image",
    "images", "mask", "input_fidelity", "watermark"};

// A field that is absent stays absent, so the maker's own default applies. One that is there with
// null is kept as null.
Json keep_known_fields(const Json& fields)
{
    Json kept = Json::object();
    for (const char* name : known_fields) {
        if (fields.contains(name)) kept[name] = fields[name];
    }
    return kept;
}

// Wraps one picture, as an address or as base64, in the answer of OpenAI's form: a list with a
// single entry.
http::Response deliver(Json picture)
{
    return http::json(200, {{"created", 1790000000}, {"data", Json::array({std::move(picture)})}});
}

/// Orders from Google. A picture of a form stands in `image`.
http::Response ask_google(AppState& state, const RelayOrder& order, Json image_config)
{
    Json parts = Json::array({{{"text", get_json_member(order.fields, "prompt")}}});
    for (const OrderField& file : order.files) {
        // Files under any other name, a mask for instance, are dropped without a word.
        if (file.path != "image") continue;
        parts.push_back(
            {{"inlineData", {{"mimeType", file.value["mimeType"]}, {"data", file.value["data"]}}}});
    }
    http::Response answer = ask_maker(state, order, "/v1beta/models/" + order.model + ":generateContent",
        {{"contents", {{{"role", "user"}, {"parts", std::move(parts)}}}},
            {"generationConfig", {{"imageConfig", std::move(image_config)}}}});
    // A refusal goes back just as the maker has worded it; only a success is rewritten.
    if (answer.status != 200) return answer;
    const Json reply = read_answer(answer);
    // The parts before the last are thoughts and may hold a draft, so the picture is taken from
    // the end.
    return deliver(
        {{"b64_json", reply.at("/candidates/0/content/parts"_json_pointer).back()["inlineData"]["data"]}});
}

}

http::Response order_openai_picture(AppState& state, const RelayOrder& order)
{
    // An edit goes on untouched, with its own headers, because the body of a form can be read only
    // with the boundary named in its content type.
    if (order.path.ends_with("/edits")) return hand_on(state, order);
    Json body{{"n", 1}};
    if (order.model.starts_with("dall-e")) body["size"] = "1024x1024";
    if (order.model.starts_with("gpt-image-1")) body["quality"] = "auto";
    // Comes after the defaults so that the order wins: dall-e with the size 512x512 keeps it, and
    // 1024x1024 stays only where no size was sent.
    body.update(keep_known_fields(order.fields));
    return ask_maker(state, order, order.path, body);
}

/// Files of a form get lost.
http::Response order_seedream_picture(AppState& state, const RelayOrder& order)
{
    Json body = keep_known_fields(order.fields);
    body.erase("n"); // always filled in, and nothing to him
    return ask_maker(state, order, "/api/v3/images/generations", body);
}

/// From a form he gets the picture and no size, from JSON a size and no picture. Both reach him in his own
/// form.
http::Response order_dashscope_picture(AppState& state, const RelayOrder& order)
{
    Json body{{"model", order.model}, {"input", get_json_member(order.fields, "input")},
        {"parameters", get_json_object(order.fields, "parameters")}};
    // An order that brings its own input is passed on as it is, with its parameters. Only without
    // one are the messages put together here.
    if (body["input"].is_null()) {
        Json content = Json::array();
        for (const OrderField& file : order.files) {
            if (file.path == "image") content.push_back({{"image", data_url(file)}});
        }
        content.push_back({{"text", get_json_member(order.fields, "prompt")}});
        body["input"] = {{"messages", {{{"role", "user"}, {"content", std::move(content)}}}}};
        // Starts afresh, so parameters that came without an input are not passed on.
        body["parameters"] = {{"n", 1}};
        // The maker writes sizes with a star: 1024x768 becomes 1024*768. With a file the size is
        // left out.
        if (order.files.empty() && order.fields.contains("size"))
            body["parameters"]["size"] = replace_all(get_json_str(order.fields, "size"), "x", "*");
        if (order.fields.contains("watermark")) body["parameters"]["watermark"] = order.fields["watermark"];
    }
    const http::Response answer
        = ask_maker(state, order, "/api/v1/services/aigc/multimodal-generation/generation", body);
    if (answer.status != 200) return answer;
    const Json reply = read_answer(answer);
    // Only the first picture is taken into data, but the whole reply of the maker goes along as
    // metadata.
    return http::json(200,
        {{"created", 1790000000},
            {"data", {{{"url", reply.at("/output/choices/0/message/content/0/image"_json_pointer)}}}},
            {"metadata", reply}});
}

/// The relay waits for the task. Kontext takes a shape, FLUX.2 pixels.
http::Response order_flux_picture(AppState& state, const RelayOrder& order)
{
    // The order may have neither field, and then this is null; the lines below must ask before
    // they use it.
    const std::string* const wish = find_json_text(order.fields, {"/aspect_ratio", "/size"});
    Json body{{"prompt", get_json_member(order.fields, "prompt")}};
    PictureSize size = parse_picture_size(wish ? *wish : "");
    if (wish && wish->find(':') != std::string::npos)
        size = choose_picture_size(read_ratio(*wish), 1024 * 1024);
    // Without a usable size both sides are left out, and the maker in flux2.cpp chooses: after the
    // first picture if there is one, else for about 1024 * 1024 pixels.
    if (size.width != 0) body.update({{"width", size.width}, {"height", size.height}});
    for (std::size_t i = 0; i < order.files.size(); ++i) {
        // The first picture has no number and the second has 2, so there is never an
        // input_image_1. All files count here, whatever their field is called.
        const std::string place = i == 0 ? "input_image" : "input_image_" + std::to_string(i + 1);
        body[place] = order.files[i].value["data"];
    }
    // Names that don't start with flux-2 have no address at the maker here, so they are sent to
    // flux-2-pro. The others go under their own name.
    const bool is_second = order.model.starts_with("flux-2");
    const http::Response answer
        = ask_maker(state, order, "/v1/" + (is_second ? order.model : "flux-2-pro"), body);
    if (answer.status != 200) return answer;
    // The relay looks the task up in the shared state by this id and leaves the polling_url alone.
    // Between looks it waits half a step; as the task takes two, that is about four rounds.
    const std::string id = read_answer(answer)["id"];
    std::string url;
    while ((url = find_task_result(state, id)).empty()) take_time(state, 0.5);
    return deliver({{"url", url}});
}

/// Nano Banana as resellers offer it: sizes are names, the shape stands beside them.
http::Response order_resold_picture(AppState& state, const RelayOrder& order)
{
    Json config = Json::object();
    // Only fields that were sent are passed on, unchanged. Without a shape, find_size in
    // google.cpp follows the first picture or falls back on 1:1.
    if (order.fields.contains("size")) config["imageSize"] = order.fields["size"];
    if (order.fields.contains("aspect_ratio")) config["aspectRatio"] = order.fields["aspect_ratio"];
    return ask_google(state, order, std::move(config));
}

http::Response order_imagen_picture(AppState& state, const RelayOrder& order)
{
    const std::string& size = get_json_str(order.fields, "size");
    // A copy, because the caller's order is const. Its files are cleared, so pictures of a form
    // never reach the maker.
    RelayOrder rest = order;
    rest.files.clear();
    // Only a shape with a colon is understood: 16:9 passes, while 1024x1536 or no size at all
    // becomes 1:1.
    return ask_google(state, rest, {{"aspectRatio", size.find(':') == std::string::npos ? "1:1" : size}});
}

http::Response order_grok_picture(AppState& state, const RelayOrder& order)
{
    // Only the model and the prompt come from the order. A size, a number of pictures or files are
    // lost, and the answer is always asked for as base64.
    const Json body{{"model", order.model}, {"prompt", get_json_member(order.fields, "prompt")}, {"n", 1},
        {"response_format", "b64_json"}};
    return ask_maker(state, order, "/v1/images/generations", body);
}

http::Response order_google_picture_by_chat(AppState& state, const RelayOrder& order)
{
    Json content = Json::array();
    // Texts and pictures keep the order they came in. at() throws if the order has no contents.
    for (const Json& part : order.fields.at("/contents/0/parts"_json_pointer)) {
        if (part.contains("text")) content.push_back({{"type", "text"}, {"text", part["text"]}});
        if (!part.contains("inlineData")) continue;
        const Json& picture = part["inlineData"];
        content.push_back({{"type", "image_url"},
            {"image_url",
                {{"url",
                    "data:" + get_json_str(picture, "mimeType") + ";base64,"
                        + get_json_str(picture, "data")}}}});
    }
    const http::Response answer = ask_maker(state, order, "/v1/chat/completions",
        {{"model", order.model}, {"messages", {{{"role", "user"}, {"content", std::move(content)}}}}});
    if (answer.status != 200) return answer;
    // The chat's whole content becomes a single text part, so a picture in it reaches the caller
    // as text and not as inlineData.
    const Json text = read_answer(answer).at("/choices/0/message/content"_json_pointer);
    return http::json(200,
        {{"candidates",
            {{{"content", {{"role", "model"}, {"parts", {{{"text", text}}}}}}, {"finishReason", "STOP"},
                {"index", 0}}}}});
}
