#include "providers/makers.h"

#include <algorithm>

#include "base/text.h"
#include "base/url.h"
#include "base/url_host.h"

namespace {

constexpr Maker makers[] = {
    {.domains = "generativelanguage.googleapis.com",
        .own = "/v1beta",
        .openai = "/v1beta/openai",
        .films = "openai-chat-completions-video-stream"},
    // The plan for programmers, which only talks.
    {.domains = "coding.dashscope.aliyuncs.com|coding-intl.dashscope.aliyuncs.com",
        .own = "/api/v1",
        .openai = "/v1"},
    {.domains
        = "dashscope.aliyuncs.com|dashscope-intl.aliyuncs.com|dashscope-us.aliyuncs.com|maas.aliyuncs.com",
        .own = "/api/v1",
        .openai = "/compatible-mode/v1",
        .pictures = "dashscope-native-image"},
    {.domains = "ark.cn-beijing.volces.com|ark.ap-southeast.bytepluses.com|ark.eu-west.bytepluses.com",
        .own = "/api/v3",
        .openai = "/api/v3"},
    {.domains = "minimaxi.com|minimax.io|minimax.cn|minimax.chat",
        .own = "/v2",
        .openai = "/v1",
        .films = "minimax-v2-video-generation",
        .unlisted = "MiniMax-H3-Image|MiniMax-H3-Image-Highspeed|MiniMax-H3|speech-2.8-hd"},
    {.domains = "api.apimart.ai", .own = "/v1", .openai = "/v1", .pictures = "apimart-v1-async-image"},
};

/// The protocols that models have by their names.
constexpr std::string_view usual_picture_protocols[] = {"openai-v1-images-generations", "google-v1beta-image",
    "dashscope-native-image", "volcengine-seedream-image", "bfl-flux2-image", "minimax-h3-image"};

}

std::string_view Maker::picture_protocol(std::string_view wanted) const
{
    const bool is_usual
        = std::ranges::find(usual_picture_protocols, wanted) != std::end(usual_picture_protocols);
    return is_usual && !pictures.empty() ? pictures : wanted;
}

const Maker* find_maker(std::string_view address)
{
    const auto url = parse_http_url(address);
    if (!url) return nullptr;
    const auto row = std::ranges::find_if(makers, [&](const Maker& maker) {
        const auto domains = split(maker.domains, '|');
        return std::ranges::any_of(
            domains, [&](std::string_view domain) { return is_host_below(url->host, domain); });
    });
    return row == std::end(makers) ? nullptr : &*row;
}

std::optional<std::string> find_url_at_maker(std::string_view base, std::string_view path)
{
    const Maker* const maker = find_maker(base);
    if (!maker) return std::nullopt;
    const auto url = parse_http_url(base);
    const std::string_view typed = trim_end(url->path, '/');
    // Other plans that he sells have addresses of their own, such as "/api/coding/v3".
    const std::string_view known[] = {"", "/v1", maker->own, maker->openai};
    if (std::ranges::find(known, typed) == std::end(known)) return std::nullopt;
    const bool is_openai = path.starts_with("/v1/");
    return url->origin().append(is_openai ? maker->openai : "").append(path.substr(is_openai ? 3 : 0));
}
