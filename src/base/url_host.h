#pragma once

#include <optional>
#include <string>
#include <string_view>

/// The host of an http address in its one written form: names in lower case and ASCII, IPv4 addresses
/// with four decimal parts, IPv6 addresses in brackets and shortened. Nothing when it is no host.
std::optional<std::string> parse_url_host(std::string_view text);

/// Whether such a host is this machine itself.
bool is_loopback_host(std::string_view host);

/// Whether such a host is the domain or lies below it, by whole labels: "a.com.example" is another domain.
bool is_host_below(std::string_view host, std::string_view domain);
