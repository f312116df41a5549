#pragma once

#include <optional>
#include <string>

#include "http/headers.h"

/// The name under which a file is saved: the last part of `filename`, or a name of our own when that cannot
/// be used. A name without an extension gets the one that the headers tell.
std::string sanitize_export_file_name(
    const std::optional<std::string>& filename, const http::Headers& headers);

/// Splits "画布.png" into "画布" and ".png". A dot at the very beginning starts no extension.
std::pair<std::string, std::string> split_extension(const std::string& name);
