#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <iostream>
#include <string>
#include <vector>

#include "base/error.h"
#include "base/text.h"
#include "desktop/startup.h"
#include "server/start.h"

namespace {

/// The window and its exports call the program's own server. A proxy that the user has set for the outside
/// cannot reach it, and must not see the token. libcurl and the web view both read this variable.
void keep_own_server_from_proxies()
{
    constexpr const char* own = "127.0.0.1";
    const char* direct = std::getenv("no_proxy");
    if (!direct) direct = std::getenv("NO_PROXY");
    std::string hosts = direct ? direct : "";
    if (hosts == "*" || hosts.find(own) != std::string::npos) return;
    if (!hosts.empty()) hosts += ',';
    ::setenv("no_proxy", (hosts + own).c_str(), 1);
}

}

int main(int count, char** values)
{
    // A client that leaves must not end the program.
    std::signal(SIGPIPE, SIG_IGN);
    keep_own_server_from_proxies();
    const std::vector<std::string> arguments(values, values + count);
    for (const std::string& argument : arguments) {
        if (make_valid_utf8(argument) == argument) continue;
        std::cerr << "an argument is not valid Unicode\n";
        return 1;
    }
    if (std::ranges::find(arguments, "--headless") == arguments.end()) return run_desktop(arguments);
    try {
        run_headless(arguments);
        return 0;
    } catch (const std::exception& error) {
        std::cerr << describe_for_log(error) + "\n";
        return 1;
    }
}
