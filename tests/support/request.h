#pragma once

#include <algorithm>
#include <memory>
#include <string>

#include "http/request.h"

namespace support {

/// A body that lies in memory.
class TextBody : public http::BodySource {
public:
    explicit TextBody(std::string text)
        : text_(std::move(text))
    {
    }

    std::size_t read(char* target, std::size_t size) override
    {
        const std::size_t count = text_.copy(target, size, position_);
        position_ += count;
        return count;
    }
    std::optional<std::uint64_t> length() const override { return text_.size(); }
    bool client_gone() const override { return gone; }

    bool gone = false;

private:
    std::string text_;
    std::size_t position_ = 0;
};

/// A request as a handler gets it from the router.
inline http::Request make_request(std::string method, std::string target, http::Headers headers = {},
    std::string body = {}, http::Pairs parameters = {})
{
    http::Request request(std::move(method), std::move(target), std::move(headers),
        std::make_shared<TextBody>(std::move(body)));
    request.set_route(std::move(parameters), UINT64_MAX);
    return request;
}

}
