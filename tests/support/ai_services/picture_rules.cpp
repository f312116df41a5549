/*
 * Holds pictures and ordered sizes against rules written in JSON, and throws a Fault at the first
 * rule that is broken. check_picture has read_picture fetch the bytes from a file, an inline
 * object, plain Base64 or a data URL, then checks length, type, proportions, transparency and, for
 * masks, the size of another picture. An address gives no bytes, so nothing more is checked for
 * it. A limit that a rule leaves out does not apply.
 */
#include "picture_rules.h"

#include <algorithm>
#include <optional>

#include "base/hash.h"
#include "refusals.h"

namespace {

// The decoded bytes beside what the sender said of them. An empty declared_type means that none
// was told.
struct Picture {
    std::string bytes;
    std::string declared_type;
    // The length of the whole URL as text, prefix and Base64 included; zero for a picture that
    // came in another way.
    std::size_t data_url_length = 0;
};

void check_range(const OrderField& field, double value, const Json& range, const char* what)
{
    // A range is a pair of lowest and highest value, both allowed. Anything but a list means no
    // limit.
    if (range.is_array() && (value < range[0] || value > range[1])) {
        throw Fault{Fault::value, field.path,
            std::string(what) + " must be from " + range[0].dump() + " to " + range[1].dump()};
    }
}

std::string decode(const OrderField& field, std::string_view text)
{
    auto bytes = base64_decode(text);
    if (!bytes) throw Fault{Fault::value, field.path, "this is not valid Base64"};
    return std::move(*bytes);
}

/// Nothing for an address, behind which the service would look itself, and for what it does not read.
std::optional<Picture> read_picture(const OrderField& field, const Json& rule)
{
    std::string kind = rule["picture"];
    // This must come before "upload" is resolved, which becomes "text" only for a field that is no
    // file.
    if (kind == "text" && field.is_file) return std::nullopt; // and dropped
    if (kind == "upload") kind = field.is_file ? "file" : "text";
    // Base64 has no colon, while "data:", "oss:", "http:" and "https:" have theirs among the first
    // six characters. Without a colon find gives npos, which is not below 6.
    if (kind == "text") kind = text_of(field.value).find(':') < 6 ? "address" : "base64";
    if ((kind == "file") != field.is_file) {
        throw Fault{Fault::value, field.path, field.is_file ? "no file belongs here" : "a file belongs here"};
    }
    Picture picture;
    if (kind == "file" || kind == "inline") {
        picture.declared_type = get_json_str(field.value, "mimeType");
        picture.bytes = decode(field, get_json_str(field.value, "data"));
    } else if (!field.value.is_string()) {
        throw Fault{Fault::value, field.path, "a text belongs here"};
    } else if (const auto& text = field.value.get_ref<const std::string&>(); kind == "base64") {
        picture.bytes = decode(field, text);
    } else if (text.starts_with("http://") || text.starts_with("https://") || text.starts_with("oss://")) {
        return std::nullopt;
    } else {
        const std::size_t comma = text.find(',');
        // The part before the comma must end in ";base64", and it is looked for within 100
        // characters. In "data:image/png;base64,iVBO" the comma is at 21 and the first semicolon
        // at 14, so the declared type is the 9 characters from 5 on, "image/png".
        if (!text.starts_with("data:")
            || !text.substr(0, std::min<std::size_t>(comma, 100)).ends_with(";base64"))
            throw Fault{Fault::value, field.path, "neither an address nor a data URL"};
        picture.declared_type = text.substr(5, text.find(';') - 5);
        picture.data_url_length = text.size();
        picture.bytes = decode(field, std::string_view(text).substr(comma + 1));
    }
    return picture;
}

/// Whether the file has a channel for transparency, whatever that holds.
bool has_alpha(std::string_view bytes)
{
    if (image_media_type(bytes) != "image/png") return false;
    constexpr std::size_t colour_type = 25;
    // Byte 25 of a PNG follows the signature (8), the chunk's length and name (8), width and
    // height (8) and the bit depth (1). Its bit 4 is set for colour types with alpha. A tRNS chunk
    // gives transparency to the other types and must stand before IDAT, so the search ends there.
    return (bytes.at(colour_type) & 4) != 0 || bytes.substr(0, bytes.find("IDAT")).find("tRNS") != bytes.npos;
}

// Unlike has_alpha, this decodes the pixels: one alpha value below 255 is enough.
bool is_transparent(std::string_view bytes)
{
    const Image image = decode_image_limited(bytes);
    const auto pixels = image.bytes();
    for (std::size_t i = 3; i < pixels.size(); i += 4) {
        if (pixels[i] < 255) return true;
    }
    return false;
}

ImageSize read_size(const OrderField& field, std::string_view bytes)
{
    try {
        // No cap on pixels here, so that the rule's own limits judge large pictures.
        return read_image_size(bytes, UINT64_MAX);
    } catch (const InternalError&) {
        throw Fault{Fault::value, field.path, "this is no valid image"};
    }
}

/// The first picture under one of the paths.
std::optional<ImageSize> first_size(const OrderFields& fields, const Json& rules, const Json& paths)
{
    // The first field that fits decides, in the order of the request. If it holds just an address,
    // no later picture is tried and the sizes aren't compared.
    for (const OrderField& field : fields) {
        if (!is_json_value_in_list(field.path, paths)) continue;
        const auto picture = read_picture(field, rules[field.path]);
        return picture ? std::optional(read_size(field, picture->bytes)) : std::nullopt;
    }
    return std::nullopt;
}

}

void check_proportions(const OrderField& field, ImageSize size, const Json& rule)
{
    const auto [shorter, longer] = std::minmax(size.width, size.height);
    // Multiplied as double, so that large sides can't overflow an integer.
    check_range(field, double(size.width) * size.height, get_json_member(rule, "pixels"), "width x height");
    check_range(field, shorter, get_json_member(rule, "sides"), "each side");
    check_range(field, longer, get_json_member(rule, "sides"), "each side");
    // With a shape of 3, 3000x1000 passes and 3001x1000 does not.
    if (rule.contains("shape") && longer > shorter * rule["shape"].get<double>()) {
        throw Fault{
            Fault::value, field.path, "the aspect ratio must be at most " + rule["shape"].dump() + ":1"};
    }
}

void check_picture(const OrderField& field, const Json& rule, const OrderFields& fields, const Json& rules)
{
    const auto picture = read_picture(field, rule);
    if (!picture) return;
    if (picture->data_url_length > rule.value("dataUrl", SIZE_MAX)) {
        throw Fault{Fault::too_large, field.path,
            "Exceeded limit on max bytes per data-uri item : " + rule["dataUrl"].dump()};
    }
    if (picture->bytes.size() > rule.value("bytes", SIZE_MAX)) {
        throw Fault{
            Fault::too_large, field.path, "the image has more than " + rule["bytes"].dump() + " bytes"};
    }
    const std::string type(image_media_type(picture->bytes));
    if (rule.contains("types")) {
        // Both the type found in the bytes and the declared one must be allowed, though they need
        // not agree. Rules list them without "image/", as "png".
        for (const std::string& told :
            {type, picture->declared_type.empty() ? type : picture->declared_type}) {
            if (!told.starts_with("image/") || !is_json_value_in_list(told.substr(6), rule["types"])) {
                throw Fault{Fault::value, field.path, "unsupported mimetype ('" + told + "')"};
            }
        }
    }
    // A picture whose size can't be read ends here as a Fault, before the checks for transparency
    // go into its bytes.
    const ImageSize size = read_size(field, picture->bytes);
    check_proportions(field, size, rule);
    if (!rule.value("alpha", true) && has_alpha(picture->bytes)) {
        throw Fault{Fault::value, field.path, "images with an alpha channel are not supported"};
    }
    if (rule.value("transparent", false) && !is_transparent(picture->bytes)) {
        throw Fault{Fault::value, field.path, "the image has no transparent background"};
    }
    if (!rule.contains("sameSizeAs")) return;
    const auto first = first_size(fields, rules, rule["sameSizeAs"]);
    if (first && (first->width != size.width || first->height != size.height)) {
        throw Fault{Fault::value, field.path, "the mask must have the size of the first image"};
    }
}
