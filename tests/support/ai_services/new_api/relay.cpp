/*
 * Answers requests as a relay in front of many makers would. answer_as_relay first sorts a request
 * by method and path into the model list, a film query, an order or a miss, then asks for a bearer
 * key. An order goes through the table of ways: the path and the model's "makes" text in
 * models.json together pick the function that talks to the maker. A maker's refusal is rewritten
 * into the relay's own form on the way back, except for films, while a thrown Fault becomes a
 * refusal in answer_as_relay.
 */
#include "relay.h"

#include <algorithm>

#include "../pictures.h"
#include "../refusals.h"
#include "../rules.h"
#include "ways.h"

namespace {

// One row joins a path with a fragment of a model's "makes" text. Both must fit, and the first
// fitting row is taken, so the order of the rows decides where a model fits several at one path.
struct Way {
    std::string_view path;
    std::string_view what; // "talk" also fits a model that makes "talk and responses"
    http::Response (*order)(AppState&, const RelayOrder&);
};

constexpr std::string_view generations = "/v1/images/generations", edits = "/v1/images/edits",
                           google = "/v1beta/models/", chat = "/v1/chat/completions", films = "/v1/videos";

/// All that the relay can order. Whoever asks for anything else is refused before a maker is asked.
constexpr Way ways[] = {
    {generations, "openai pictures", order_openai_picture},
    {edits, "openai pictures", order_openai_picture},
    {generations, "seedream pictures", order_seedream_picture},
    {edits, "seedream pictures", order_seedream_picture},
    {generations, "dashscope pictures", order_dashscope_picture},
    {edits, "dashscope pictures", order_dashscope_picture},
    {google, "google pictures", hand_on},
    {chat, "google pictures", hand_on},
    {generations, "resold pictures", order_resold_picture},
    {edits, "resold pictures", order_resold_picture},
    {google, "resold pictures", order_google_picture_by_chat},
    {chat, "resold pictures", hand_on},
    {generations, "flux pictures", order_flux_picture},
    {edits, "flux pictures", order_flux_picture},
    {generations, "imagen pictures", order_imagen_picture},
    {edits, "imagen pictures", order_imagen_picture},
    {generations, "grok pictures", order_grok_picture},
    {edits, "grok pictures", order_grok_picture},
    {films, "films", order_film},
    {"/v1/audio/speech", "minimax speech", order_minimax_speech},
    {"/v1/audio/speech", "openai speech", hand_on},
    {"/v1/audio/transcriptions", "transcripts", hand_on},
    {chat, "talk", hand_on},
    {"/v1/responses", "responses", hand_on},
};

bool leads_to(const Way& way, std::string_view path)
{
    // A path with a slash at its end is a prefix, since the model's name follows in the URL:
    // "/v1beta/models/x:generateContent" fits "/v1beta/models/". Without that slash the whole path
    // must be equal, so "/v1/videos/7" is no film order.
    return way.path.ends_with('/') ? path.starts_with(way.path) : path == way.path;
}

http::Response make_error(int status, const std::string& message, const char* type, const char* code)
{
    return http::json(
        status, {{"error", {{"message", message}, {"type", type}, {"param", ""}, {"code", code}}}});
}

http::Response miss(const std::string& method, const std::string& path)
{
    // These prefixes have no closing slash, so "/v1beta/..." gets the JSON error too.
    if (path.starts_with("/v1") || path.starts_with("/api"))
        return make_error(404, "Invalid URL (" + method + " " + path + ")", "invalid_request_error", "");
    // Any other path yields the web page with status 200, so a client with a wrong base address
    // sees success but finds no JSON.
    return http::bytes(200, "text/html; charset=utf-8",
        "<!doctype html><html lang=\"zh\"><head><title>New API</title></head><body><div id=\"root\"></div>"
        "</body></html>");
}

const Json& all_models()
{
    // Read at the first call and kept until the program ends, so that order can hold a pointer to
    // one of the models.
    static const Json models = parse_json(read_own_file("new_api/models.json"));
    return models;
}

http::Response list_models()
{
    Json list = Json::array();
    for (const Json& model : all_models()) {
        list.push_back({{"id", model["id"]}, {"object", "model"}, {"created", 1626777600},
            {"owned_by", "custom"},
            {"supported_endpoint_types", model.value("supported_endpoint_types", Json::array({"openai"}))}});
    }
    return http::json(200, {{"success", true}, {"object", "list"}, {"data", std::move(list)}});
}

/// Relays that are made of one-api tell no code; here they answer for names with a maker, "openai/gpt-9".
http::Response find_nobody(const std::string& model)
{
    Json error{
        {"message", "当前分组 default 下对于模型 " + model + " 无可用渠道（distributor） (request id: 1)"},
        {"type", "new_api_error"}};
    if (model.find('/') == std::string::npos) error["code"] = "model_not_found";
    return http::json(503, {{"error", std::move(error)}});
}

/// A maker's refusal in the relay's form, with his own message, type and code.
http::Response translate_refusal(const http::Response& refusal)
{
    const Json told = read_answer(refusal);
    // Some refusals wrap their details in "error", others have them at the top level.
    const Json& error = told.contains("error") ? told["error"] : told;
    const std::string& message = get_json_str(error, "message");
    const auto find = [&](const char* first, const char* second) {
        const Json& value = get_json_member(error, first);
        // A value that is no text gives way to the second name: with "code": 400 and "status":
        // "INVALID_ARGUMENT" the code becomes "INVALID_ARGUMENT".
        return value.is_string() ? value : Json(get_json_str(error, second));
    };
    return http::json(refusal.status,
        {{"error",
            {{"message", (message.empty() ? told.dump() : message) + " (request id: 1)"},
                {"type", find("type", "status")}, {"param", get_json_str(error, "param")},
                {"code", find("code", "status")}}}});
}

http::Response order(AppState& state, const Json& request, const http::Headers& headers, std::string body)
{
    // Exactly 128 MiB, 134217728 bytes, still pass. The size must be taken here because the body
    // is moved away by the next step.
    if (body.size() > 128u << 20)
        return make_error(413, "request body too large", "new_api_error", "read_request_body_failed");
    const RelayOrder order = read_relay_order(request, headers, std::move(body));
    const Json* const model = find_by_id(all_models(), order.model);
    if (!model) return find_nobody(order.model);
    const auto way = std::ranges::find_if(ways, [&](const Way& way) {
        return leads_to(way, order.path) && get_json_str(*model, "makes").find(way.what) != std::string::npos;
    });
    // The model is known but does not make what this path orders, for instance a model that makes
    // only "films" at the path for pictures.
    if (way == std::end(ways))
        return make_error(500, "not implemented", "new_api_error", "convert_request_failed");
    // Films are held against the rules here, before their maker is asked.
    if (auto refusal = order.path == films ? refuse(request) : std::nullopt) return std::move(*refusal);
    const http::Response answer = way->order(state, order);
    // Films have a form of their own for what is refused.
    return answer.status < 400 || order.path == films ? answer : translate_refusal(answer);
}

}

bool is_for_relay(const Json& request)
{
    return get_json_str(request["headers"], "host").starts_with(relay_host);
}

http::Response answer_as_relay(
    AppState& state, const Json& request, const http::Headers& headers, std::string body)
{
    const std::string &method = get_json_str(request, "method"), &target = get_json_str(request, "target");
    // Without a "?" find gives npos, and substr then keeps the whole target.
    const std::string path = target.substr(0, target.find('?'));
    const bool is_list = method == "GET" && path == "/v1/models",
               is_film = method == "GET" && path.starts_with("/v1/videos/"),
               is_order
        = method == "POST" && std::ranges::any_of(ways, [&](const Way& way) { return leads_to(way, path); });
    // This comes before the key is looked at, so a wrong path is a miss even without a key, and so
    // is a GET to a path that takes orders.
    if (!is_list && !is_film && !is_order) return miss(method, path);
    try {
        // Thrown inside the try, so that a missing key takes the same way out through make_refusal
        // as a Fault from reading or carrying out the order.
        if (!get_json_str(request["headers"], "authorization").starts_with("Bearer "))
            throw Fault{Fault::key, "", ""};
        if (is_list) return list_models();
        if (is_film) return ask_for_film(state, path, headers);
        return order(state, request, headers, std::move(body));
    } catch (const Fault& fault) {
        return make_refusal("new-api", fault);
    }
}
