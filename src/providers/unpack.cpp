#include "providers/unpack.h"

#include <algorithm>
#include <climits>

#include <zlib.h>

#include "http/client.h"

namespace {

using Failure = http::CallError::Failure;

constexpr std::string_view gzip_mark = "\x1F\x8B\x08";

}

struct AnswerUnpacker::Inflater {
    Inflater()
    {
        if (inflateInit2(&stream, MAX_WBITS + 16) != Z_OK) throw std::bad_alloc();
    }
    ~Inflater() { inflateEnd(&stream); }
    Inflater(const Inflater&) = delete;

    z_stream stream{};
    bool has_ended = false;
    std::string unpacked = std::string(256 << 10, '\0');
};

AnswerUnpacker::AnswerUnpacker(std::uint64_t max_bytes, std::function<void(std::string_view)> give)
    : bytes_left_(max_bytes)
    , give_(std::move(give))
{
}

AnswerUnpacker::~AnswerUnpacker() = default;

void AnswerUnpacker::take(std::string_view piece)
{
    if (is_known_) return inflater_ ? inflate(piece) : pass(piece);
    beginning_ += piece;
    if (beginning_.size() < gzip_mark.size()) return;
    is_known_ = true;
    if (beginning_.starts_with(gzip_mark)) inflater_ = std::make_unique<Inflater>();
    take(std::exchange(beginning_, {}));
}

void AnswerUnpacker::finish()
{
    if (!is_known_) pass(beginning_);
    if (inflater_ && !inflater_->has_ended)
        throw http::CallError(Failure::broken_off, true, "the compressed answer is damaged");
}

void AnswerUnpacker::pass(std::string_view piece)
{
    if (piece.size() > bytes_left_)
        throw http::CallError(Failure::too_large, true, "the answer is too large");
    bytes_left_ -= piece.size();
    give_(piece);
}

void AnswerUnpacker::inflate(std::string_view piece)
{
    z_stream& stream = inflater_->stream;
    std::string& unpacked = inflater_->unpacked;
    while (!inflater_->has_ended && !piece.empty()) {
        const std::size_t size = std::min<std::size_t>(piece.size(), UINT_MAX);
        stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(piece.data()));
        stream.avail_in = uInt(size);
        do {
            stream.next_out = reinterpret_cast<Bytef*>(unpacked.data());
            stream.avail_out = uInt(unpacked.size());
            const int state = ::inflate(&stream, Z_NO_FLUSH);
            if (state != Z_OK && state != Z_STREAM_END && state != Z_BUF_ERROR)
                throw http::CallError(Failure::broken_off, true, "the compressed answer is damaged");
            inflater_->has_ended = state == Z_STREAM_END;
            pass(std::string_view(unpacked).substr(0, unpacked.size() - stream.avail_out));
        } while (stream.avail_out == 0 && !inflater_->has_ended);
        piece.remove_prefix(size);
    }
}

std::string unpack_answer(std::string bytes, std::uint64_t max_bytes)
{
    if (!bytes.starts_with(gzip_mark)) return bytes;
    std::string unpacked;
    AnswerUnpacker unpacker(max_bytes, [&](std::string_view piece) { unpacked += piece; });
    unpacker.take(bytes);
    unpacker.finish();
    return unpacked;
}
