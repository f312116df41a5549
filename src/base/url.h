#pragma once

#include <optional>
#include <string>
#include <string_view>

/// An http or https address, read by the rules that browsers follow (WHATWG).
struct Url {
    std::string scheme; // "http" or "https"
    std::string username;
    std::string password;
    std::string host; // lower case, in its ASCII form
    int port = 0; // 0: the scheme's own
    std::string path; // begins with "/"
    std::optional<std::string> query; // without "?"
    std::optional<std::string> fragment; // without "#"

    /// "https://example.com:8443"
    std::string origin() const;
    /// The whole address, percent-encoded where needed.
    std::string text() const;
};

/// Nothing when the text is no address or has another scheme.
std::optional<Url> parse_http_url(std::string_view text);

/// http or https, and neither user name, password, query nor fragment.
bool is_plain_http_url(std::string_view text);

std::string percent_decode(std::string_view text);

/// application/x-www-form-urlencoded: a space is "+", "*" stays, "~" becomes "%7E".
std::string form_encode(std::string_view text);
