#include "refusals.h"

#include "base/json.h"

namespace {

using Kind = Fault::Kind;

http::Response refuse_as_openai(const Fault& fault)
{
    if (fault.kind == Kind::key) {
        return http::json(401,
            {{"error",
                {{"message", "Incorrect API key provided."}, {"type", "invalid_request_error"},
                    {"param", nullptr}, {"code", "invalid_api_key"}}}});
    }
    const char* const code = fault.kind == Kind::unknown ? "unknown_parameter"
        : fault.kind == Kind::missing                    ? "missing_required_parameter"
                                                         : "invalid_value";
    const std::string message = fault.kind == Kind::unknown ? "Unknown parameter: '" + fault.field + "'."
        : fault.kind == Kind::missing ? "Missing required parameter: '" + fault.field + "'."
                                      : "Invalid value for '" + fault.field + "': " + fault.message + ".";
    return http::json(400,
        {{"error",
            {{"message", message}, {"type", "invalid_request_error"}, {"param", fault.field},
                {"code", code}}}});
}

http::Response refuse_as_google(const Fault& fault)
{
    const int status = fault.kind == Kind::key ? 401 : 400;
    const std::string message = fault.kind == Kind::key
        ? "Request had invalid authentication credentials. Expected OAuth 2 access token, login cookie or "
          "other "
          "valid authentication credential."
        : fault.kind == Kind::unknown
        ? "Invalid JSON payload received. Unknown name \"" + fault.field + "\": Cannot find field."
        : fault.text();
    return http::json(status,
        {{"error",
            {{"code", status}, {"message", message},
                {"status", status == 401 ? "UNAUTHENTICATED" : "INVALID_ARGUMENT"}}}});
}

http::Response refuse_as_interactions(const Fault& fault)
{
    const bool is_key = fault.kind == Kind::key;
    return http::json(is_key ? 401 : 400,
        {{"error", {{"code", is_key ? "unauthenticated" : "invalid_request"}, {"message", fault.text()}}}});
}

http::Response refuse_as_dashscope(const Fault& fault)
{
    const auto answer = [&](int status, const char* code, const std::string& message) {
        return http::json(status, {{"code", code}, {"message", message}, {"request_id", "r1"}});
    };
    switch (fault.kind) {
    case Kind::key:
        return answer(401, "InvalidApiKey", "Invalid API-key provided.");
    case Kind::call:
        return answer(403, "AccessDenied", fault.message);
    case Kind::too_large:
        return answer(400, "BadRequest.TooLarge", fault.message);
    default:
        return answer(400, "InvalidParameter", fault.text());
    }
}

http::Response refuse_as_seedream(const Fault& fault)
{
    const auto answer = [&](int status, const char* code, const std::string& message, const char* type) {
        return http::json(status,
            {{"error",
                {{"code", code}, {"message", message + " Request id: r1"}, {"param", fault.field},
                    {"type", type}}}});
    };
    if (fault.kind == Kind::key)
        return answer(401, "AuthenticationError", "The API key doesn't exist.", "Unauthorized");
    if (fault.kind == Kind::missing) {
        return answer(
            400, "MissingParameter", "The request is missing parameter " + fault.field + ".", "BadRequest");
    }
    return answer(400, "InvalidParameter",
        "The parameter " + fault.field + " specified in the request is not valid: " + fault.message + ".",
        "BadRequest");
}

/// As FLUX.2 and fal do.
http::Response refuse_with_details(const Fault& fault)
{
    if (fault.kind == Kind::key) return http::json(403, {{"detail", "Not authenticated"}});
    const char* const type = fault.kind == Kind::multiple ? "multiple_of"
        : fault.kind == Kind::missing                     ? "missing"
        : fault.kind == Kind::unknown                     ? "extra_forbidden"
                                                          : "value_error";
    return http::json(
        422, {{"detail", {{{"type", type}, {"loc", {"body", fault.field}}, {"msg", fault.message}}}}});
}

http::Response refuse_as_minimax(const Fault& fault)
{
    const int status = fault.kind == Kind::key ? 401 : 400;
    return http::json(status,
        {{"type", "error"},
            {"error",
                {{"type", status == 401 ? "authentication_error" : "bad_request_error"},
                    {"message", "invalid params, " + fault.text() + " (2013)"},
                    {"http_code", std::to_string(status)}}},
            {"request_id", "r1"}});
}

/// Its older half tells a refusal with status 200.
http::Response refuse_as_minimax_speech(const Fault& fault)
{
    const bool is_key = fault.kind == Kind::key;
    return http::json(200,
        {{"base_resp",
            {{"status_code", is_key ? 1004 : 2013},
                {"status_msg", (is_key ? "login fail: " : "invalid params, ") + fault.text()}}}});
}

http::Response refuse_as_new_api(const Fault& fault)
{
    if (fault.kind == Kind::key)
        return http::json(401, {{"error", {{"message", "无效的令牌"}, {"type", "new_api_error"}}}});
    const bool is_object = fault.field == "input_reference";
    return http::json(400,
        {{"code", is_object ? "invalid_json" : "invalid_request"},
            {"message",
                is_object
                    ? "json: cannot unmarshal object into Go struct field .input_reference of type string"
                    : fault.text()},
            {"data", nullptr}});
}

}

http::Response make_refusal(std::string_view service, const Fault& fault)
{
    if (service == "google") return refuse_as_google(fault);
    if (service == "google-interactions") return refuse_as_interactions(fault);
    if (service == "dashscope") return refuse_as_dashscope(fault);
    if (service == "seedream") return refuse_as_seedream(fault);
    if (service == "details") return refuse_with_details(fault);
    if (service == "minimax") return refuse_as_minimax(fault);
    if (service == "minimax-speech") return refuse_as_minimax_speech(fault);
    if (service == "new-api") return refuse_as_new_api(fault);
    return refuse_as_openai(fault);
}
