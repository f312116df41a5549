#pragma once

#include <functional>
#include <string>

namespace http {

/// The desktop's proxy for an address, such as "http://127.0.0.1:7890"; empty for none. It may wait, and is
/// asked from many threads at once. It gets no more of an address than its origin: the rest may hold a key.
using FindProxy = std::function<std::string(const std::string& origin)>;

/// Calls ask `find` where the environment names no proxy. To be set before the first call.
void set_desktop_proxy(FindProxy find);

/// The proxy through which libcurl reaches the address; empty for none. What the environment names under
/// "no_proxy" libcurl leaves out itself.
std::string find_proxy(const std::string& address);

}
