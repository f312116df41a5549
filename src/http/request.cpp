/*
 * Takes a request's target apart at once but leaves its body in the source until a handler asks
 * for it. The limit for the body starts at zero, so set_route has to come before body, json or
 * form. JSON goes from json_text, which checks the type and reads the text, to the parser. Query
 * pairs are decoded after they are split, so that encoded separators stay part of their text.
 */
#include "http/request.h"

#include <stdexcept>

#include "base/error.h"
#include "base/text.h"
#include "base/url.h"
#include "http/json_text.h"

namespace http {

namespace {

/// The media type of a request, without its parameters.
std::string media_type(const Headers& headers)
{
    const auto value = headers.get("content-type").value_or("");
    return ascii_lower(trim(value.substr(0, value.find(';'))));
}

bool is_json_type(std::string_view type)
{
    return type == "application/json" || (type.starts_with("application/") && type.ends_with("+json"));
}

std::string decode_query_text(std::string_view text)
{
    // The order matters: plus signs are replaced before decoding, so that "a+b%2Bc" becomes "a
    // b+c". Decoding can yield broken UTF-8, so the repair comes last.
    return make_valid_utf8(percent_decode(replace_all(std::string(text), "+", " ")));
}

}

// The path is cut from the member target_, as the argument of that name has been moved from;
// target_ must therefore stay declared before path_.
Request::Request(std::string method, std::string target, Headers headers, std::shared_ptr<BodySource> body)
    : method_(std::move(method))
    , target_(std::move(target))
    , path_(target_.substr(0, target_.find('?')))
    , headers_(std::move(headers))
    , body_(std::move(body))
{
    if (path_.size() < target_.size())
        query_ = parse_query(std::string_view(target_).substr(path_.size() + 1));
}

const std::string& Request::path(std::string_view parameter) const
{
    for (const auto& [name, value] : parameters_) {
        if (name == parameter) return value;
    }
    // Names come from the route's pattern, so a missing one is a mistake in the program and not in
    // the request.
    throw std::logic_error("no path parameter " + std::string(parameter));
}

std::optional<std::string> Request::query(std::string_view name) const
{
    for (const auto& [known, value] : query_) {
        if (known == name) return value;
    }
    return std::nullopt;
}

std::string json_text(const Request& request)
{
    // Checked before reading, so a body of the wrong type is left in the source.
    if (!is_json_type(media_type(request.headers())))
        throw Refusal{415, "Expected a body with the type application/json"};
    return request.body();
}

Json Request::json() const
{
    const std::string text = json_text(*this);
    try {
        return parse_json(text);
    } catch (const InternalError& error) {
        throw Refusal{400, error.full_text()};
    }
}

std::optional<Json> Request::optional_json() const
{
    // The header decides, not the body: a content type that is not JSON is still refused with 415.
    if (!headers_.get("content-type")) return std::nullopt;
    return json();
}

std::string Request::body() const
{
    LimitedBody limited(*body_, body_limit_);
    std::string content;
    // Without a declared length the text simply grows piece by piece.
    if (body_->length()) content.reserve(limited.max_left());
    char piece[16 * 1024];
    while (const std::size_t count = limited.read(piece, sizeof piece)) content.append(piece, count);
    return content;
}

bool Request::has_form() const
{
    return media_type(headers_) == "multipart/form-data";
}

std::unique_ptr<Form> Request::form() const
{
    const auto boundary = header_parameter(headers_.get("content-type").value_or(""), "boundary");
    if (!has_form() || !boundary || boundary->empty())
        throw Refusal{400, "Invalid `boundary` for `multipart/form-data` request"};
    // The form shares ownership of the source, so it can outlive this request.
    return std::make_unique<Form>(body_, *boundary, body_limit_);
}

void Request::set_route(Pairs parameters, std::uint64_t body_limit)
{
    parameters_ = std::move(parameters);
    body_limit_ = body_limit;
    // A body of undeclared length passes as zero here and meets the limit while it is read.
    if (!has_form() && body_->length().value_or(0) > body_limit) throw body_too_large();
}

Pairs parse_query(std::string_view text)
{
    Pairs pairs;
    for (const std::string_view piece : split(text, '&')) {
        if (piece.empty()) continue;
        const std::size_t equals = piece.find('=');
        // The first equals sign divides: "k=a=b" gives k and "a=b", and "k" alone gives k with an
        // empty value.
        const auto value = equals == std::string_view::npos ? "" : piece.substr(equals + 1);
        pairs.emplace_back(decode_query_text(piece.substr(0, equals)), decode_query_text(value));
    }
    return pairs;
}

}
