#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <variant>

#include "base/error.h"
#include "base/json.h"
#include "http/headers.h"

namespace http {

/// A part of a file, sent straight from the disk.
struct FileSlice {
    std::filesystem::path path;
    std::uint64_t offset = 0;
    std::uint64_t length = 0;
};

using Body = std::variant<std::string, std::shared_ptr<const std::string>, FileSlice>;

std::uint64_t body_size(const Body& body);

struct Response {
    int status = 200;
    Headers headers;
    Body body;
};

/// {"canvas": …} with its content type.
Response json(int status, const Json& value);

Response bytes(int status, std::string content_type, Body body);

/// {"error": message}, and "code" where the error has one.
Response error(const ApiError& error);

/// Plain text, as for requests that are refused for their form.
Response text(int status, std::string text);

}
