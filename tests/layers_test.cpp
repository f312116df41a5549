/*
 * Walks the source tree and checks the include lines of its .h and .cpp files against the order of
 * folders given below. The first part of a file's path gives its folder, and the first part of an
 * include gives the folder it needs. The second must be the same folder or have a higher index in
 * the list.
 */
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <regex>

#include <gtest/gtest.h>

#include "support/places.h"

namespace {

namespace fs = std::filesystem;

/// From top to bottom. A folder includes itself and what stands on a lower line.
const std::vector<std::vector<std::string>> lines{
    {"main.cpp"},
    {"desktop"},
    {"server"},
    {"account", "assistant", "canvas", "edits", "generation", "history", "library", "nodes", "settings",
        "stats"},
    {"results"},
    {"media"},
    {"providers"},
    {"models"},
    {"retouch"},
    {"records"},
    {"billing"},
    {"http", "image", "store"},
    {"base"},
};

int line_of(const std::string& folder)
{
    for (std::size_t line = 0; line < lines.size(); ++line) {
        if (std::ranges::find(lines[line], folder) != lines[line].end()) return static_cast<int>(line);
    }
    // As a target, -1 is never greater than the line of the including folder, so including an
    // unlisted folder from another one fails too.
    return -1;
}

TEST(Layers, FoldersIncludeOnlyWhatStandsBelowThem)
{
    const fs::path source = support::source_dir() + "/src";
    const std::regex include(R"re(^#include "([^"/]+)/)re");
    int seen = 0;
    for (const auto& entry : fs::recursive_directory_iterator(source)) {
        if (entry.path().extension() != ".h" && entry.path().extension() != ".cpp") continue;
        const std::string file = entry.path().lexically_relative(source);
        // For a file directly in the source folder there is no slash and substr keeps the whole
        // name, which is why main.cpp has a line.
        const std::string folder = file.substr(0, file.find('/'));
        EXPECT_GE(line_of(folder), 0) << folder << " has no place in the order yet";

        std::ifstream text(entry.path());
        std::smatch found;
        for (std::string line; std::getline(text, line);) {
            if (!std::regex_search(line, found, include)) continue;
            ++seen;
            // Folders on one line may not include each other, as their indexes are equal.
            const bool allowed = found[1] == folder || line_of(found[1]) > line_of(folder);
            EXPECT_TRUE(allowed) << file << ": " << line;
        }
    }
    // Guards against a pass in which the pattern or the walk found next to nothing.
    EXPECT_GT(seen, 100);
}

}
