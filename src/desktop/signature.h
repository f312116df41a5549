#pragma once

#include <string>
#include <string_view>

/// Checks a minisign signature of a package: over its bytes, and over the signer's comment, which must name
/// `version` as "version:0.1.18". Key and signature are the texts of minisign's files in Base64. Throws
/// InternalError when anything does not fit.
void verify_package(std::string_view package, std::string_view signature_file, std::string_view key_file,
    const std::string& version);
