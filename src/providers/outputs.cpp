#include "providers/outputs.h"

#include <algorithm>
#include <unordered_set>

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include "base/text.h"
#include "base/url.h"
#include "base/url_host.h"

namespace {

constexpr int deepest_level = 24;
constexpr std::size_t enough_refs = 100;

constexpr std::string_view address_keys[]
    = {"url", "image", "sample", "image_url", "video_url", "audio_url", "download_url", "output_image_url"};
/// Those in which relays may name a result by its path alone.
constexpr std::string_view own_address_keys[] = {"url", "image_url", "video_url"};
/// What the user sent, what was only thought of, and addresses that hold no result.
constexpr std::string_view skipped_keys[]
    = {"input", "input_assets", "prompt", "revised_prompt", "orig_prompt", "actual_prompt",
        "reasoning_content", "usage", "metadata", "polling_url", "error", "fail_reason"};

constexpr std::string_view image_marks[] = {".png", ".jpg", ".webp", ".jpeg"};
constexpr std::string_view video_marks[] = {".mp4", ".webm", "/videos/"};

/// How addresses and data begin inside a text.
constexpr std::string_view beginnings[] = {"http://", "https://", "data:image/", "data:video/"};

bool contains(const auto& list, std::string_view text)
{
    return std::ranges::find(list, text) != std::end(list);
}

bool is_web_address(std::string_view text)
{
    return text.starts_with("http://") || text.starts_with("https://");
}

/// White space, quotes, brackets, the marks of Markdown and full-width ones.
bool ends_address(UChar32 c)
{
    constexpr std::string_view marks = "\"'()<>[]{}`*|";
    constexpr UChar32 general_punctuation = 0x2010, first_full_width = 0xFF00, last_full_width = 0xFFEF;
    if (c < 0) return false;
    if (c < 128 && marks.find(char(c)) != std::string_view::npos) return true;
    return u_isUWhiteSpace(c) || (c >= general_punctuation && u_ispunct(c))
        || (c >= first_full_width && c <= last_full_width);
}

/// What begins at the start of the text, without the end of a sentence.
std::string_view take_bare_address(std::string_view text)
{
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    const auto size = static_cast<std::int32_t>(text.size());
    std::int32_t end = 0;
    for (std::int32_t at = 0; at < size; end = at) {
        UChar32 c;
        U8_NEXT(bytes, at, size, c);
        if (ends_address(c)) break;
    }
    const std::size_t last = text.substr(0, end).find_last_not_of(",;.");
    return text.substr(0, last + 1);
}

/// How a text shows what stands next in it.
struct Display {
    bool is_shown = false; // as a picture or a film
    char end = 0; // the mark that closes the address; 0 for a bare one
};

/// `<video src="…">`, `<img src='…'>` or `![…](…)`, as far as the address.
Display read_display(std::string_view before)
{
    if (before.ends_with("](")) {
        const std::size_t begin = before.rfind("![");
        return {begin != std::string_view::npos && before.find("](", begin) == before.size() - 2, 0};
    }
    const std::size_t begin = before.rfind('<');
    if (begin == std::string_view::npos) return {};
    const std::string tag = ascii_lower(before.substr(begin));
    const char quote = tag.back();
    const bool is_quoted = quote == '"' || quote == '\'';
    const bool is_source = std::string_view(tag).substr(0, tag.size() - is_quoted).ends_with("src=");
    const bool shows = tag.starts_with("<video") || tag.starts_with("<img") || tag.starts_with("<source");
    if (!is_source || !shows || tag.find('>') != std::string::npos) return {};
    return {true, is_quoted ? quote : '\0'};
}

class Search {
public:
    Search(std::string_view kind, std::string_view base)
        : kind_(kind)
        , connection_(parse_http_url(base))
    {
    }

    void collect(Json& value, int depth = 0)
    {
        if (depth > deepest_level || refs.size() > enough_refs) return;
        if (value.is_string()) {
            collect_from_text(value.get_ref<const std::string&>());
        } else if (value.is_array()) {
            for (Json& element : value) collect(element, depth + 1);
        } else if (value.is_object() && !is_draft(value) && !take_inline_result(value)) {
            for (auto& [key, member] : value.get_ref<Json::object_t&>()) {
                if (contains(skipped_keys, key)) continue;
                if (contains(own_address_keys, key)) complete_path(member);
                if (contains(address_keys, key) && take_address(member)) continue;
                collect(member, depth + 1);
            }
        }
    }

    std::vector<std::string> refs;

private:
    /// What Google's models try while they think, and the states of a picture that comes as a stream.
    static bool is_draft(const Json& object)
    {
        return get_json_flag(object, "thought") || get_json_str(object, "type").ends_with("partial_image");
    }

    void complete_path(Json& member) const
    {
        if (!connection_ || !member.is_string()) return;
        std::string& text = member.get_ref<std::string&>();
        if (text.starts_with('/'))
            text.insert(0, text.starts_with("//") ? connection_->scheme + ":" : connection_->origin());
    }

    /// A relay may name its own files as it sees them itself: at an inner address, or without the TLS that a
    /// server before it adds.
    bool is_seen_from_inside(const Url& url) const
    {
        const bool is_inner = is_loopback_host(url.host) || url.host == "0.0.0.0";
        if (is_inner && !is_loopback_host(connection_->host)) return true;
        return url.host == connection_->host && url.port == 0 && url.scheme == "http"
            && connection_->scheme == "https";
    }

    void add(std::string address)
    {
        const auto url = connection_ && is_web_address(address) ? parse_http_url(address) : std::nullopt;
        if (url && url->username.empty() && is_seen_from_inside(*url))
            address = connection_->origin() + url->text().substr(url->origin().size());
        refs.push_back(std::move(address));
    }

    /// Base64, or a whole address where a provider puts one in its place.
    void take_data(const std::string& media_type, Json& data)
    {
        std::string& text = data.get_ref<std::string&>();
        const bool whole = text.starts_with("data:") || is_web_address(text);
        add(whole ? std::move(text) : "data:" + media_type + ";base64," + std::move(text));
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
        add(std::move(text));
        return true;
    }

    bool names_result(std::string_view address) const
    {
        const auto is_in_address
            = [&](std::string_view mark) { return address.find(mark) != std::string_view::npos; };
        return kind_ == "video" ? std::ranges::any_of(video_marks, is_in_address)
                                : std::ranges::any_of(image_marks, is_in_address);
    }

    void collect_from_text(std::string_view text)
    {
        for (std::size_t last_end = 0, at = 0; at < text.size(); ++at) {
            const std::string_view rest = text.substr(at);
            if (std::ranges::none_of(beginnings, [&](auto beginning) { return rest.starts_with(beginning); }))
                continue;
            const std::string_view before = text.substr(last_end, at - last_end);
            Display display = read_display(before);
            // Base64 may come in lines.
            if (before.ends_with("](") && rest.starts_with("data:")) display.end = ')';
            const std::string_view address
                = display.end ? rest.substr(0, rest.find(display.end)) : take_bare_address(rest);
            if (!is_web_address(address) || display.is_shown || names_result(address)) {
                add(display.end ? replace_all(std::string(address), "&amp;", "&") : std::string(address));
            }
            at = last_end = at + address.size();
        }
    }

    std::string_view kind_;
    std::optional<Url> connection_;
};

}

std::vector<std::string> extract_output_refs(Json& reply, std::string_view kind, std::string_view base)
{
    Search search(kind, base);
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
