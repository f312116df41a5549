/*
 * Builds answers from a status and a value, and measures bodies. The JSON, text and error answers
 * all end in bytes, which sets their one header.
 */
#include "http/response.h"

namespace http {

std::uint64_t body_size(const Body& body)
{
    if (const auto* text = std::get_if<std::string>(&body)) return text->size();
    // A shared text must not be null. For a file the recorded length counts; the disk is not
    // touched.
    if (const auto* shared = std::get_if<std::shared_ptr<const std::string>>(&body)) return (*shared)->size();
    return std::get<FileSlice>(body).length;
}

Response bytes(int status, std::string content_type, Body body)
{
    return {status, {{"content-type", std::move(content_type)}}, std::move(body)};
}

Response json(int status, const Json& value)
{
    return bytes(status, "application/json", json_value_to_string(value));
}

Response text(int status, std::string text)
{
    return bytes(status, "text/plain; charset=utf-8", std::move(text));
}

Response error(const ApiError& error)
{
    Json body{{"error", error.message()}};
    // Clients can tell from a missing "code" that the error has none.
    if (!error.code().empty()) body["code"] = error.code();
    return json(error.status(), body);
}

}
