#include "desktop/export_name.h"

#include <algorithm>

#include "base/json.h"
#include "base/resources.h"
#include "base/text.h"

namespace {

constexpr const char* default_name = "画布素材";

/// File systems take 255 bytes; the rest is for the number that makes a name free.
constexpr std::size_t longest_name = 240;

/// The part after the last "/" or "\"; empty when that is no name.
std::string last_component(std::string_view path)
{
    while (true) {
        const std::size_t separator = path.find_last_of("/\\");
        const std::string_view part = path.substr(separator + 1); // npos + 1 is 0
        if (part == "..") return {};
        if (!part.empty() && part != ".") return std::string(part);
        if (separator == std::string_view::npos) return {};
        path = path.substr(0, separator);
    }
}

bool is_usable(const std::string& name)
{
    return !name.empty() && name.find_first_of("<>:\"/\\|?*") == std::string::npos
        && !has_control_characters(name);
}

std::string shorten(const std::string& name)
{
    if (name.size() <= longest_name) return name;
    auto [stem, extension] = split_extension(name);
    std::size_t size = longest_name - std::min(extension.size(), longest_name / 2);
    while (size > 0 && (static_cast<unsigned char>(stem[size]) & 0xc0) == 0x80) --size; // between characters
    return stem.substr(0, size) + extension.substr(0, longest_name / 2);
}

std::string_view received_text(const http::Headers& headers, std::string_view name)
{
    const std::string_view value = headers.get(name).value_or("");
    return http::is_header_text(value) ? value : "";
}

/// With its dot; nothing when the header names no file or an odd extension.
std::string extension_from_disposition(const http::Headers& headers)
{
    constexpr std::string_view key = "filename=";
    for (std::string_view part : split(received_text(headers, "content-disposition"), ';')) {
        part = trim(part);
        if (!part.starts_with(key)) continue;
        part.remove_prefix(key.size());
        while (part.starts_with('"')) part.remove_prefix(1);
        const std::string extension = split_extension(last_component(trim_end(part, '"'))).second;
        const auto letters = std::string_view(extension).substr(!extension.empty());
        const bool is_plain = letters.size() <= 10 && std::ranges::all_of(letters, is_alphanumeric);
        return is_plain ? extension : "";
    }
    return {};
}

/// The first extension of the media type, in alphabetical order.
std::string extension_from_type(const http::Headers& headers)
{
    static const Json extensions = parse_json(resource_text("desktop/extensions.json"));
    const std::string_view type = received_text(headers, "content-type");
    const std::string& extension
        = get_json_str(extensions, ascii_lower(trim(type.substr(0, type.find(';')))));
    return extension.empty() ? "" : "." + extension;
}

}

std::pair<std::string, std::string> split_extension(const std::string& name)
{
    const std::size_t dot = name.rfind('.');
    if (dot == std::string::npos || dot == 0) return {name, ""};
    return {name.substr(0, dot), name.substr(dot)};
}

std::string sanitize_export_file_name(
    const std::optional<std::string>& filename, const http::Headers& headers)
{
    std::string name = last_component(filename.value_or(""));
    if (!is_usable(name)) name = default_name;
    if (!split_extension(name).second.empty()) return shorten(name);
    std::string extension = extension_from_disposition(headers);
    if (extension.empty()) extension = extension_from_type(headers);
    return shorten(name + extension);
}
