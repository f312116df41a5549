#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json.h"
#include "http/headers.h"

namespace http {

/// A request that is refused for its form. Answered as plain text, unlike the errors of handlers.
struct Refusal {
    int status; // 400, 413, 415 or 422
    std::string text;
};

/// One part of a multipart form. Its content must be read or skipped before the next part is asked for.
class FormPart {
public:
    virtual ~FormPart() = default;

    std::string name;
    std::optional<std::string> file_name; // present, even empty, for files
    std::optional<std::string> content_type; // lower case, as declared

    /// The whole content; nothing when it is longer than `limit` (the rest is skipped).
    virtual std::optional<std::string> read(std::uint64_t limit) = 0;
};

/// A multipart form, read in the order of its parts, straight from the connection. A form that breaks
/// off throws Refusal 400, one that passes the body limit of its route Refusal 413.
class Form {
public:
    virtual ~Form() = default;

    /// The next part, valid until the next call; null after the last one.
    virtual FormPart* next() = 0;
};

/// Where the bytes of a body come from: the connection, or a text in tests.
class BodySource {
public:
    virtual ~BodySource() = default;

    /// Reads up to `size` bytes; 0 at the end. Throws Refusal when the body breaks off.
    virtual std::size_t read(char* target, std::size_t size) = 0;
    /// The declared length, where there is one.
    virtual std::optional<std::uint64_t> length() const = 0;
    /// True once the client has closed the connection.
    virtual bool client_gone() const = 0;
};

using Pairs = std::vector<std::pair<std::string, std::string>>;

/// A request as its handler sees it. The body is read when it is asked for, once.
class Request {
public:
    Request(std::string method, std::string target, Headers headers, std::shared_ptr<BodySource> body);

    const std::string& method() const { return method_; }
    /// The path as sent, without the query.
    const std::string& path() const { return path_; }
    /// A parameter of the route's path, decoded.
    const std::string& path(std::string_view parameter) const;
    /// The decoded pairs of the query in their order; "+" is a blank.
    const Pairs& query() const { return query_; }
    /// The first value of that name.
    std::optional<std::string> query(std::string_view name) const;
    const Headers& headers() const { return headers_; }

    /// The body as JSON. Throws Refusal: 415 without a JSON content type, 400 for broken JSON, 413
    /// over the limit.
    Json json() const;
    /// Nothing when the request names no content type.
    std::optional<Json> optional_json() const;
    /// The raw body, up to the limit of the route.
    std::string body() const;
    /// Throws Refusal 400 when the request carries no multipart form.
    std::unique_ptr<Form> form() const;

    /// True once the client has closed the connection. What is under way is finished and kept all the
    /// same; a handler asks before it starts something new that costs money or time.
    bool client_gone() const;

    // Set by the router.
    void set_route(Pairs parameters, std::uint64_t body_limit);

private:
    std::string method_;
    std::string path_;
    Pairs query_;
    Pairs parameters_;
    Headers headers_;
    std::shared_ptr<BodySource> body_;
    std::uint64_t body_limit_ = 0;
};

/// application/x-www-form-urlencoded pairs.
Pairs parse_query(std::string_view text);

}
