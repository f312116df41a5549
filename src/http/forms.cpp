#include "http/forms.h"

#include <algorithm>

#include "base/text.h"
#include "http/headers.h"

namespace http {

namespace {

constexpr std::size_t piece_size = 64 * 1024;
constexpr std::size_t max_header_bytes = 16 * 1024;

std::optional<std::string> media_type(std::string_view value)
{
    if (value.find('/') == std::string_view::npos) return std::nullopt;
    const std::size_t end = std::min(value.find(';'), value.size());
    return make_valid_utf8(ascii_lower(value.substr(0, end)) + std::string(value.substr(end)));
}

}

Form::Form(std::shared_ptr<BodySource> source, std::string_view boundary, std::uint64_t limit)
    : source_(std::move(source))
    , body_(*source_, limit)
    , delimiter_("\r\n--" + std::string(boundary))
    , buffer_("\r\n") // so that the first boundary looks like all others
{
}

FormPart* Form::next()
{
    if (at_end_) return nullptr;
    while (!next_piece().empty()) { }

    while (buffer_.size() - begin_ < 2) fill();
    if (buffer_.compare(begin_, 2, "--") == 0) {
        at_end_ = true;
        return nullptr;
    }
    next_line();
    read_part_headers();
    in_content_ = true;
    return &part_;
}

std::string_view Form::next_piece()
{
    while (in_content_) {
        const std::string_view unread = std::string_view(buffer_).substr(begin_);
        const std::size_t found = unread.find(delimiter_);
        if (found != std::string_view::npos) {
            in_content_ = false;
            begin_ += found + delimiter_.size();
            return unread.substr(0, found);
        }
        if (unread.size() >= delimiter_.size()) {
            const std::size_t safe = unread.size() - delimiter_.size() + 1;
            begin_ += safe;
            return unread.substr(0, safe);
        }
        fill();
    }
    return {};
}

std::string Form::next_line()
{
    while (true) {
        const std::size_t end = buffer_.find("\r\n", begin_);
        if (end != std::string::npos) {
            std::string line = buffer_.substr(begin_, end - begin_);
            begin_ = end + 2;
            return line;
        }
        if (buffer_.size() - begin_ > max_header_bytes) throw Refusal{400, "Malformed form"};
        fill();
    }
}

void Form::read_part_headers()
{
    part_.name.clear();
    part_.file_name.reset();
    part_.content_type.reset();
    std::size_t total = 0;
    for (std::string line = next_line(); !line.empty(); line = next_line()) {
        total += line.size();
        if (total > max_header_bytes) throw Refusal{400, "Malformed form"};
        const std::size_t colon = line.find(':');
        if (colon == std::string::npos) throw Refusal{400, "Malformed form"};
        const auto name = std::string_view(line).substr(0, colon);
        const auto value = trim(std::string_view(line).substr(colon + 1));
        if (equal_ignoring_ascii_case(name, "content-disposition")) {
            part_.name = header_parameter(value, "name").value_or("");
            part_.file_name = header_parameter(value, "filename");
        } else if (equal_ignoring_ascii_case(name, "content-type")) {
            part_.content_type = media_type(value);
        }
    }
}

void Form::fill()
{
    buffer_.erase(0, begin_);
    begin_ = 0;
    const std::size_t kept = buffer_.size();
    buffer_.resize(kept + piece_size);
    const std::size_t count = body_.read(buffer_.data() + kept, piece_size);
    buffer_.resize(kept + count);
    if (count == 0) throw Refusal{400, "The form ends before its last boundary"};
}

std::optional<std::string> FormPart::read(std::uint64_t limit)
{
    std::string content;
    for (std::string_view piece = form_.next_piece(); !piece.empty(); piece = form_.next_piece()) {
        if (content.size() + piece.size() > limit) return std::nullopt;
        // A large file gets room for all that may come, once. Only what is written takes memory.
        if (content.size() + piece.size() > content.capacity() && content.size() > 4 * piece_size) {
            content.reserve(std::min(limit, content.size() + piece.size() + form_.body_.max_left()));
        }
        content += piece;
    }
    return content;
}

}
