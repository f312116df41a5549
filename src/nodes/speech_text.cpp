#include "nodes/speech_text.h"

#include <algorithm>
#include <iterator>
#include <memory>

#include <unicode/regex.h>

#include "base/resources.h"
#include "base/text.h"

namespace {

struct SpokenMark {
    std::unique_ptr<icu::RegexPattern> pattern;
    icu::UnicodeString replacement;
};

/// The page reads the same list, and shows the words as they are going to be spoken.
std::vector<SpokenMark> load_marks()
{
    std::vector<SpokenMark> marks;
    for (const Json& row : parse_json(resource_text("nodes/spoken_marks.json"))) {
        UErrorCode status = U_ZERO_ERROR;
        UParseError place;
        const auto pattern = icu::UnicodeString::fromUTF8(get_json_str(row, "find"));
        marks.push_back({std::unique_ptr<icu::RegexPattern>(
                             icu::RegexPattern::compile(pattern, UREGEX_MULTILINE, place, status)),
            icu::UnicodeString::fromUTF8(get_json_str(row, "put"))});
    }
    return marks;
}

/// The words of a text without its marks of Markdown, which would be read aloud and paid for.
std::string drop_markdown(const std::string& markdown)
{
    static const std::vector<SpokenMark> marks = load_marks();
    auto text = icu::UnicodeString::fromUTF8(markdown);
    for (const SpokenMark& mark : marks) {
        UErrorCode status = U_ZERO_ERROR;
        const std::unique_ptr<icu::RegexMatcher> matcher(mark.pattern->matcher(text, status));
        const icu::UnicodeString changed = matcher->replaceAll(mark.replacement, status);
        if (U_SUCCESS(status)) text = changed; // a text of megabytes may ask for too much
    }
    std::string words;
    text.toUTF8String(words);
    return std::string(trim(words));
}

}

std::string find_speech_text(PortValues& values, const Json& node)
{
    const std::string own = get_trimmed_str(node, "prompt");
    const std::string& id = get_json_str(node, "id");
    const std::string& mode = get_json_str(get_json_member(node, "data"), "promptMode");
    std::vector<PortValue> texts = values.find_arriving(id, "prompt");
    std::ranges::move(values.find_arriving(id, "text"), std::back_inserter(texts));
    // A wire that carries nothing yet counts, too: the card shows that it waits, not the words below.
    if (texts.empty() || mode == "local") return own;
    const std::string wired = drop_markdown(join_texts(texts));
    return mode == "append" ? join_texts({{.text = wired}, {.text = own}}) : wired;
}
