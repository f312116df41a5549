#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

namespace http {

/// A request that is refused for its form. Answered as plain text, unlike the errors of handlers.
struct Refusal {
    int status; // 400, 413, 415 or 422
    std::string text;
};

Refusal body_too_large();

/// Where the bytes of a body come from: the connection, or a text in tests.
class BodySource {
public:
    virtual ~BodySource() = default;

    /// Reads up to `size` bytes; 0 at the end. Throws Refusal when the body breaks off.
    virtual std::size_t read(char* target, std::size_t size) = 0;
    /// The declared length, where there is one.
    virtual std::optional<std::uint64_t> length() const = 0;
    /// True once the client has closed the connection.
    virtual bool client_gone() const = 0;
};

/// Reads a body up to a limit. Throws Refusal 413 when there is more.
class LimitedBody {
public:
    LimitedBody(BodySource& source, std::uint64_t limit)
        : source_(source)
        , left_(limit)
    {
    }

    /// As BodySource::read.
    std::size_t read(char* target, std::size_t size);

    /// The most that can still come.
    std::uint64_t max_left() const;

private:
    BodySource& source_;
    std::uint64_t left_;
    std::uint64_t taken_ = 0;
};

}
