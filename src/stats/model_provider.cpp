/*
 * Finds the maker of a model by looking for known names in its id and label. Both are joined and
 * lowercased once, then tested from top to bottom until something fits. Most tests accept the name
 * anywhere in the text, and the last one wants a whole word. An empty result means that no maker
 * is named.
 */
#include "stats/model_provider.h"

#include <cstdint>

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include "base/text.h"

namespace {

bool is_letter_or_digit(UChar32 c)
{
    // The mask covers all number categories of Unicode, not just decimal digits.
    return u_isUAlphabetic(c) || (U_GET_GC_MASK(c) & U_GC_N_MASK) != 0;
}

/// True when `word` stands between characters that are neither letters nor digits.
bool has_word(std::string_view text, std::string_view word)
{
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    const auto size = static_cast<std::int32_t>(text.size());
    std::int32_t start = 0;
    for (std::int32_t next = 0; next < size;) {
        const std::int32_t end = next;
        UChar32 c;
        U8_NEXT(bytes, next, size, c);
        // U8_NEXT gives a negative value for malformed UTF-8, which then separates words like a
        // space does.
        if (c >= 0 && is_letter_or_digit(c)) continue;
        if (text.substr(start, end - start) == word) return true;
        start = next;
    }
    // The last word has no separator after it. "flux" is found in "flux-1" but not in "influx" or
    // "flux2".
    return text.substr(start) == word;
}

}

std::string_view classify_model_provider(std::string_view id, std::string_view label)
{
    // The space keeps the end of the id and the start of the label from forming a name together.
    const std::string text = unicode_lower(std::string(id) + " " + std::string(label));
    // The first line that fits decides: names of tools hold names of makers, and the other way round.
    if (contains_any(text, {"ad-edit", "ad edit"})) return "ADAI";
    if (contains_any(text, {"qwen-image", "qwen image"})) return "阿里巴巴";
    if (contains_any(text, {"midjourney", "mid journey"})) return "Midjourney";
    if (contains_any(text, {"banana", "香蕉", "gemini", "google-v1beta"})) return "Google";
    if (contains_any(text, {"seedream", "即梦"})) return "字节跳动";
    if (contains_any(text, {"minimax", "hailuo", "海螺", " h3"})) return "MiniMax";
    if (contains_any(text,
            {"dashscope", "wanx", "adai", "fal-ai", "florence", "sam-3", "扩图", "超清", "超分", "抠图",
                "图像编辑"})) {
        // Returning here keeps the tests below from naming a maker for these texts.
        return "";
    }
    if (contains_any(text, {"gpt-image", "gpt image", "openai", "image2", "image 2", "image-2"})) {
        return "OpenAI";
    }
    return has_word(text, "flux") ? "Black Forest Labs" : "";
}
