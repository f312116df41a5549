#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/json.h"
#include "http/client.h"
#include "providers/file_part.h"

/// A request body in JSON that carries files as Base64. They are encoded while the body is sent, so that
/// 100 MB of pictures need no memory beyond their own bytes, however often they are sent.
class JsonBody {
public:
    JsonBody() = default;
    JsonBody(Json plain)
        : value(std::move(plain))
    {
    }

    Json value;

    /// Stand in `value` for "data:image/png;base64,…" and for the Base64 text alone. They mean nothing in
    /// another body.
    Json data_url(const FormFilePart& file);
    Json base64(const FormFilePart& file);

    /// The compact text.
    std::string text() const;
    /// Its length in bytes.
    std::uint64_t size() const;
    /// The same text for the client.
    http::StreamedBody stream() const;

private:
    std::vector<std::shared_ptr<const std::string>> files_;
};
