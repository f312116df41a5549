#pragma once

#include <string>

namespace support {

/// Where the checkout lies, and where the programs were built. Functions, so that only one file is compiled
/// anew in every work tree.
std::string source_dir();
std::string program_dir();

}
