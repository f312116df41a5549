#include "providers/file_part.h"

#include <algorithm>

#include "base/error.h"

namespace {

/// "image/png", perhaps with parameters behind it.
bool is_media_type(std::string_view text)
{
    text = text.substr(0, text.find(';'));
    const std::size_t slash = text.find('/');
    const auto is_token = [](std::string_view part) {
        return !part.empty() && std::ranges::all_of(part, [](char c) {
            return c > ' ' && c < 0x7F
                && std::string_view("()<>@,;:\\\"/[]?=").find(c) == std::string_view::npos;
        });
    };
    return slash != std::string_view::npos && is_token(text.substr(0, slash))
        && is_token(text.substr(slash + 1));
}

}

http::FormField make_file_field(std::string name, const FormFilePart& file)
{
    if (!is_media_type(file.content_type) || !http::is_header_text(file.content_type)) {
        throw InternalError("文件类型无效：" + file.content_type);
    }
    return {std::move(name), file.bytes, file.file_name, file.content_type};
}
