#include "providers/outputs.h"

#include <algorithm>
#include <unordered_set>

#include <unicode/uchar.h>
#include <unicode/utf8.h>

namespace {

constexpr int deepest_level = 24;
constexpr std::size_t enough_refs = 100;

constexpr std::string_view address_keys[]
    = {"url", "image", "sample", "image_url", "video_url", "audio_url", "download_url", "output_image_url"};
/// What the user sent, and addresses that hold no result.
constexpr std::string_view skipped_keys[] = {"input", "usage", "metadata", "polling_url", "input_assets"};

constexpr std::string_view image_marks[] = {".png", ".jpg", ".webp", ".jpeg"};
constexpr std::string_view video_marks[] = {".mp4", ".webm", "/videos/"};

bool contains(const auto& list, std::string_view text)
{
    return std::ranges::find(list, text) != std::end(list);
}

bool is_web_address(std::string_view text)
{
    return text.starts_with("http://") || text.starts_with("https://");
}

bool separates_tokens(UChar32 c)
{
    constexpr std::string_view marks = "\"'()<>[]`";
    return c >= 0 && (u_isUWhiteSpace(c) || (c < 128 && marks.find(char(c)) != std::string_view::npos));
}

std::string_view without_sentence_end(std::string_view token)
{
    constexpr std::string_view marks[] = {",", ";", ".", "，", "；", "。"};
    for (;;) {
        const auto* const mark
            = std::ranges::find_if(marks, [&](auto mark) { return token.ends_with(mark); });
        if (mark == std::end(marks)) return token;
        token.remove_suffix(mark->size());
    }
}

/// The pieces of a text between white space, quotes and brackets, without the end of a sentence.
std::vector<std::string_view> split_tokens(std::string_view text)
{
    std::vector<std::string_view> tokens;
    const auto add = [&](std::int32_t begin, std::int32_t end) {
        tokens.push_back(without_sentence_end(text.substr(begin, end - begin)));
    };
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    const auto size = static_cast<std::int32_t>(text.size());
    std::int32_t begin = 0, at = 0;
    while (at < size) {
        const std::int32_t end = at;
        UChar32 c;
        U8_NEXT(bytes, at, size, c);
        if (!separates_tokens(c)) continue;
        add(begin, end);
        begin = at;
    }
    add(begin, size);
    return tokens;
}

class Search {
public:
    explicit Search(std::string_view kind)
        : kind_(kind)
    {
    }

    void collect(Json& value, int depth = 0)
    {
        if (depth > deepest_level || refs.size() > enough_refs) return;
        if (value.is_string()) {
            collect_from_text(value.get_ref<const std::string&>());
        } else if (value.is_array()) {
            for (Json& element : value) collect(element, depth + 1);
        } else if (value.is_object() && !take_inline_result(value)) {
            for (auto& [key, member] : value.get_ref<Json::object_t&>()) {
                if (contains(skipped_keys, key)) continue;
                if (contains(address_keys, key) && take_address(member)) continue;
                collect(member, depth + 1);
            }
        }
    }

    std::vector<std::string> refs;

private:
    /// Base64, or a whole address where a provider puts one in its place.
    void take_data(const std::string& media_type, Json& data)
    {
        std::string& text = data.get_ref<std::string&>();
        const bool whole = text.starts_with("data:") || is_web_address(text);
        refs.push_back(whole ? std::move(text) : "data:" + media_type + ";base64," + std::move(text));
    }

    bool take_inline_result(Json& object)
    {
        const auto text = [](Json& owner, const char* key) -> Json* {
            const auto member = owner.find(key);
            return member != owner.end() && member->is_string() && !member->get_ref<std::string&>().empty()
                ? &*member
                : nullptr;
        };
        if (Json* data = text(object, "b64_json")) {
            take_data("image/png", *data);
            return true;
        }
        const std::string& type = get_json_str(object, "type");
        if (Json* data = text(object, "result"); data && type == "image_generation_call") {
            take_data("image/png", *data);
            return true;
        }
        if (Json* data = text(object, "data"); data && kind_ == "image" && type == "image") {
            const Json* media_type = text(object, "mime_type");
            take_data(media_type ? media_type->get<std::string>() : "image/png", *data);
            return true;
        }
        const auto part
            = object.contains("inlineData") ? object.find("inlineData") : object.find("inline_data");
        if (part == object.end() || !part->is_object()) return false;
        Json* data = text(*part, "data");
        if (!data) return false;
        const Json* media_type = text(*part, "mimeType");
        if (!media_type) media_type = text(*part, "mime_type");
        take_data(media_type ? media_type->get<std::string>() : "image/png", *data);
        return true;
    }

    bool take_address(Json& member)
    {
        if (!member.is_string()) return false;
        std::string& text = member.get_ref<std::string&>();
        if (!is_web_address(text) && !text.starts_with("data:")) return false;
        refs.push_back(std::move(text));
        return true;
    }

    void collect_from_text(const std::string& text)
    {
        const auto names_result = [&](std::string_view token) {
            const auto in_token
                = [&](std::string_view mark) { return token.find(mark) != std::string_view::npos; };
            return kind_ == "video" ? std::ranges::any_of(video_marks, in_token)
                                    : std::ranges::any_of(image_marks, in_token);
        };
        for (const std::string_view token : split_tokens(text)) {
            const bool is_picture = token.starts_with("data:image/");
            if (is_picture || (is_web_address(token) && names_result(token))) refs.emplace_back(token);
        }
    }

    std::string_view kind_;
};

}

std::vector<std::string> extract_output_refs(Json& reply, std::string_view kind)
{
    Search search(kind);
    const auto steps = reply.is_object() ? reply.find("steps") : reply.end();
    if (kind == "image" && steps != reply.end() && steps->is_array()) {
        for (Json& step : *steps) {
            if (get_json_str(step, "type") != "model_output" || get_json_array(step, "content").empty())
                continue;
            for (Json& item : step["content"]) {
                if (get_json_str(item, "type") == "image") search.collect(item);
            }
        }
    } else {
        search.collect(reply);
    }

    std::vector<std::string> refs;
    refs.reserve(search.refs.size()); // so that the views in `seen` stay valid
    std::unordered_set<std::string_view> seen;
    for (std::string& ref : search.refs) {
        if (seen.contains(ref)) continue;
        refs.push_back(std::move(ref));
        seen.insert(refs.back());
    }
    return refs;
}
