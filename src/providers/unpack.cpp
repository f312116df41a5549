#include "providers/unpack.h"

#include <algorithm>
#include <climits>

#include <zlib.h>

#include "http/client.h"

namespace {

using Failure = http::CallError::Failure;

struct Inflater {
    Inflater()
    {
        if (inflateInit2(&stream, MAX_WBITS + 16) != Z_OK) throw std::bad_alloc();
    }
    ~Inflater() { inflateEnd(&stream); }
    Inflater(const Inflater&) = delete;

    z_stream stream{};
};

bool begins_as_gzip(std::string_view bytes)
{
    return bytes.starts_with("\x1F\x8B\x08");
}

}

std::string unpack_answer(std::string bytes, std::uint64_t most_bytes)
{
    if (!begins_as_gzip(bytes)) return bytes;
    Inflater inflater;
    z_stream& stream = inflater.stream;
    stream.next_in = reinterpret_cast<Bytef*>(bytes.data());
    std::size_t waiting = bytes.size();
    std::string unpacked;
    std::string piece(256 << 10, '\0');
    for (int state = Z_OK; state != Z_STREAM_END;) {
        if (stream.avail_in == 0) {
            stream.avail_in = uInt(std::min<std::size_t>(waiting, UINT_MAX));
            waiting -= stream.avail_in;
        }
        stream.next_out = reinterpret_cast<Bytef*>(piece.data());
        stream.avail_out = uInt(piece.size());
        state = inflate(&stream, Z_NO_FLUSH);
        if (state != Z_OK && state != Z_STREAM_END) {
            throw http::CallError(Failure::broken_off, true, "the compressed answer is damaged");
        }
        unpacked.append(piece, 0, piece.size() - stream.avail_out);
        if (unpacked.size() > most_bytes) {
            throw http::CallError(Failure::too_large, true, "the unpacked answer is too large");
        }
    }
    return unpacked;
}
