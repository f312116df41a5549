#include "base/charsets.h"

#include <algorithm>
#include <cstdint>

#include <unicode/ucnv.h>
#include <unicode/utf8.h>

#include "base/text.h"

namespace {

/// Whether runs of bytes beyond ASCII are more often broken than whole. A single such byte between letters
/// says nothing: no Chinese character consists of one.
bool is_mostly_no_utf8(std::string_view text)
{
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    const auto size = static_cast<std::int32_t>(text.size());
    const auto is_beyond = [&](std::int32_t at) { return at < size && bytes[at] >= 0x80; };
    std::int64_t balance = 0;
    for (std::int32_t i = 0; i < size;) {
        const std::int32_t start = i;
        UChar32 c;
        U8_NEXT(bytes, i, size, c);
        const bool is_cut_off = c < 0 && i == size;
        if (c >= 0x80) {
            ++balance;
        } else if (c < 0 && !is_cut_off && (is_beyond(i) || (start > 0 && is_beyond(start - 1)))) {
            --balance;
        }
    }
    return balance < 0;
}

}

std::optional<std::string> text_in_charset(std::string_view bytes, const std::string& charset)
{
    UErrorCode error = U_ZERO_ERROR;
    std::string text(bytes.size() * 4 + 4, '\0');
    const auto size = ucnv_convert("UTF-8", charset.c_str(), text.data(), std::int32_t(text.size()),
        bytes.data(), std::int32_t(bytes.size()), &error);
    if (U_FAILURE(error)) return std::nullopt;
    text.resize(size);
    return text;
}

std::string text_of_file(std::string_view bytes)
{
    UErrorCode error = U_ZERO_ERROR;
    std::int32_t mark = 0;
    const char* const marked = ucnv_detectUnicodeSignature(
        bytes.data(), std::int32_t(std::min<std::size_t>(bytes.size(), 8)), &mark, &error);
    const char* const charset = marked ? marked : is_mostly_no_utf8(bytes) ? "GB18030" : "UTF-8";
    bytes.remove_prefix(marked ? mark : 0);
    if (std::string_view(charset) == "UTF-8") return make_valid_utf8(std::string(bytes));
    return text_in_charset(bytes, charset).value_or("");
}
