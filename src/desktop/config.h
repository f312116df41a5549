#pragma once

#include <string>
#include <vector>

/// What the program is, decided when it is built.
namespace application {
inline constexpr const char* name = "澄岚云笺";
inline constexpr const char* id = "lumetra"; // of the desktop entry and the icon
extern const char* const version; // such as "0.1.18"
extern const char* const platform; // "linux-x86_64"
}

/// Where updates come from. Without a key there are none.
struct UpdateSource {
    std::vector<std::string> feeds; // HTTPS addresses of the manifest, asked in this order
    std::string public_key; // the text of a minisign key file, in Base64
};

/// The one that the program was built with.
UpdateSource built_in_update_source();
