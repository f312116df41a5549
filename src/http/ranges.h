#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "http/headers.h"
#include "http/response.h"

namespace http {

/// Something that can be served whole or in part.
struct Content {
    Body body;
    std::string type;
    std::string entity_tag; // with its quotes
    std::optional<std::string> attachment_name; // makes the answer a download
};

/// Answers 304 when the client has it already, 206 with the one range that is asked for, 416 when that range
/// cannot be had, else 200 with the whole. Of a file only the answered bytes are read.
Response serve_file_range(const Headers& request, Content content);

/// The same for a file without an entity tag: the client knows it by the time of its last change. No cache
/// policy. Answers 412 as well, when the client wants the file only in an older state.
Response serve_dated_file(
    const Headers& request, FileSlice file, std::string type, std::chrono::system_clock::time_point changed);

}
