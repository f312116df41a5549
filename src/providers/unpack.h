#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

/// Takes an answer piece by piece. One that begins as gzip is unpacked, any other one passes as it is: some
/// servers compress unasked, with or without saying so. Throws CallError as http::send does: `too_large`
/// beyond `max_bytes`, `broken_off` for a damaged one.
class AnswerUnpacker {
public:
    AnswerUnpacker(std::uint64_t max_bytes, std::function<void(std::string_view piece)> give);
    ~AnswerUnpacker();

    void take(std::string_view piece);
    /// After the last piece.
    void finish();

private:
    struct Inflater;

    void pass(std::string_view piece);
    void inflate(std::string_view piece);

    std::uint64_t bytes_left_;
    std::function<void(std::string_view)> give_;
    std::string beginning_; // until it shows what it is
    bool is_known_ = false;
    std::unique_ptr<Inflater> inflater_;
};

/// The same for a whole answer.
std::string unpack_answer(std::string bytes, std::uint64_t max_bytes);
