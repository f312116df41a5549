#include <algorithm>
#include <csignal>
#include <iostream>
#include <string>
#include <vector>

#include <malloc.h>

#include "base/error.h"
#include "base/text.h"
#include "desktop/startup.h"
#include "server/start.h"

int main(int count, char** values)
{
    // A client that leaves must not end the program.
    std::signal(SIGPIPE, SIG_IGN);
    // Otherwise the heap of each thread keeps the room of the largest pictures that it has worked on.
    mallopt(M_MMAP_THRESHOLD, 8 << 20);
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
