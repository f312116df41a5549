#pragma once

#include <string>
#include <vector>

/// Runs the program with its window, until the user ends it. Returns the exit status when the start failed,
/// after saying why, and in a second start, after asking the first one to show its window.
int run_desktop(const std::vector<std::string>& arguments);
