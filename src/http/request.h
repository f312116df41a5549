#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/json.h"
#include "http/body.h"
#include "http/forms.h"
#include "http/headers.h"

namespace http {

using Pairs = std::vector<std::pair<std::string, std::string>>;

/// A request as its handler sees it. The body is read when it is asked for, once.
class Request {
public:
    Request(std::string method, std::string target, Headers headers, std::shared_ptr<BodySource> body);

    const std::string& method() const { return method_; }
    /// The path and the query as sent.
    const std::string& target() const { return target_; }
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
    /// The raw body. Throws Refusal 413 over the limit.
    std::string body() const;
    /// Throws Refusal 400 when the request carries no multipart form.
    std::unique_ptr<Form> form() const;
    bool has_form() const;

    /// True once the client has closed the connection. What is under way is finished and kept all the
    /// same; a handler asks before it starts something new that costs money or time.
    bool client_gone() const { return body_->client_gone(); }

    /// Where the body comes from, for whoever hands the request on.
    const std::shared_ptr<BodySource>& source() const { return body_; }

    /// For the router. Throws Refusal 413 when the declared length is over the limit. A form is let
    /// through: it is read in order, so that a part over its own limit gets its own answer.
    void set_route(Pairs parameters, std::uint64_t body_limit);

private:
    std::string method_;
    std::string target_;
    std::string path_;
    Pairs query_;
    Pairs parameters_;
    Headers headers_;
    std::shared_ptr<BodySource> body_;
    std::uint64_t body_limit_ = 0;
};

/// application/x-www-form-urlencoded pairs. Broken UTF-8 becomes U+FFFD.
Pairs parse_query(std::string_view text);

}
