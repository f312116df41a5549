#include "providers/json_body.h"

#include <algorithm>
#include <utility>

#include "base/hash.h"

namespace {

using Files = std::vector<std::shared_ptr<const std::string>>;

/// A text, and behind it a file in Base64 where there is one.
struct Piece {
    std::string text;
    std::shared_ptr<const std::string> file;
};

void write(const Json& value, const Files& files, std::vector<Piece>& pieces)
{
    const auto add = [&](std::string_view text) { pieces.back().text += text; };
    if (value.is_object()) {
        std::string_view before = "{";
        for (const auto& [key, member] : value.items()) {
            add(std::exchange(before, ","));
            add(json_value_to_string(key));
            add(":");
            write(member, files, pieces);
        }
        add(value.empty() ? "{}" : "}");
    } else if (value.is_array()) {
        std::string_view before = "[";
        for (const Json& element : value) {
            add(std::exchange(before, ","));
            write(element, files, pieces);
        }
        add(value.empty() ? "[]" : "]");
    } else if (value.is_binary()) {
        const Json::binary_t& file = value.get_binary();
        std::string prefix = json_value_to_string(std::string(file.begin(), file.end()));
        prefix.pop_back(); // its closing quote stands behind the file
        add(prefix);
        pieces.back().file = files.at(file.subtype());
        pieces.push_back({"\"", nullptr});
    } else {
        add(json_value_to_string(value));
    }
}

std::vector<Piece> split_at_files(const Json& value, const Files& files)
{
    std::vector<Piece> pieces(1);
    write(value, files, pieces);
    return pieces;
}

std::uint64_t total_size(const std::vector<Piece>& pieces)
{
    std::uint64_t size = 0;
    for (const Piece& piece : pieces) {
        size += piece.text.size();
        if (piece.file) size += (piece.file->size() + 2) / 3 * 4; // as Base64
    }
    return size;
}

/// Hands out the pieces in the portions that are asked for.
class Reader {
public:
    explicit Reader(std::vector<Piece> pieces)
        : pieces_(std::move(pieces))
    {
    }

    std::size_t operator()(char* target, std::size_t size)
    {
        std::size_t filled = 0;
        while (filled < size && (at_ < block_.size() || next_block())) {
            const std::size_t count = std::min(size - filled, block_.size() - at_);
            std::copy_n(block_.data() + at_, count, target + filled);
            at_ += count;
            filled += count;
        }
        return filled;
    }

private:
    bool next_block()
    {
        constexpr std::size_t max_bytes = 48 * 1024; // a multiple of 3: only the last block is padded
        at_ = 0;
        block_.clear();
        while (block_.empty() && piece_ < pieces_.size()) {
            Piece& piece = pieces_[piece_];
            if (!piece.text.empty()) {
                block_ = std::exchange(piece.text, {});
            } else if (piece.file && file_at_ < piece.file->size()) {
                block_ = base64_encode(std::string_view(*piece.file).substr(file_at_, max_bytes));
                file_at_ += max_bytes;
            } else {
                ++piece_;
                file_at_ = 0;
            }
        }
        return !block_.empty();
    }

    std::vector<Piece> pieces_;
    std::size_t piece_ = 0;
    std::size_t file_at_ = 0;
    std::string block_;
    std::size_t at_ = 0;
};

}

// A file stands in the JSON as a binary value, which no parsed JSON has: its bytes are the text before the
// Base64, its subtype is the place in `files_`.

Json JsonBody::data_url(const FormFilePart& file)
{
    const std::string prefix = "data:" + file.content_type + ";base64,";
    files_.push_back(file.bytes);
    return Json::binary({prefix.begin(), prefix.end()}, files_.size() - 1);
}

Json JsonBody::base64(const FormFilePart& file)
{
    files_.push_back(file.bytes);
    return Json::binary({}, files_.size() - 1);
}

std::uint64_t JsonBody::size() const
{
    return total_size(split_at_files(value, files_));
}

std::string JsonBody::text() const
{
    std::string text(size(), '\0');
    Reader(split_at_files(value, files_))(text.data(), text.size());
    return text;
}

http::StreamedBody JsonBody::stream() const
{
    std::vector<Piece> pieces = split_at_files(value, files_);
    const std::uint64_t size = total_size(pieces);
    return {size, Reader(std::move(pieces))};
}
