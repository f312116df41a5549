#include "assistant/choice_question.h"

#include <algorithm>
#include <optional>

#include "assistant/plan_shape.h"
#include "base/number.h"
#include "base/text.h"

namespace {

constexpr std::size_t longest_label = 120;

struct NumberedLine {
    std::string_view number;
    std::string_view text;
};

/// "2. 水彩", "2) 水彩", "2、水彩" and "2）水彩".
std::optional<NumberedLine> read_numbered_line(std::string_view line)
{
    const auto digits = std::ranges::find_if(line, [](char c) { return c < '0' || c > '9'; }) - line.begin();
    const std::string_view rest = line.substr(digits);
    if (digits == 0) return std::nullopt;
    for (const std::string_view separator : {".", ")", "、", "）"}) {
        if (rest.starts_with(separator)) {
            return NumberedLine{line.substr(0, digits), rest.substr(separator.size())};
        }
    }
    return std::nullopt;
}

struct Choices {
    std::string intro;
    Json options = Json::array();
};

/// Nothing unless the text holds exactly one list, numbered from 1 without gaps.
std::optional<Choices> read_choices(std::string_view text)
{
    Choices choices;
    bool ended = false;
    for (std::string_view line : split(text, '\n')) {
        line = trim(line);
        const auto numbered = read_numbered_line(line);
        if (!numbered) {
            if (line.empty()) continue;
            if (!choices.options.empty()) {
                ended = true;
                continue;
            }
            if (!choices.intro.empty()) choices.intro += '\n';
            choices.intro += line;
            continue;
        }
        std::string label = replace_all(std::string(trim(numbered->text)), "**", "");
        if (ended || parse_u64(numbered->number) != choices.options.size() + 1 || label.empty()
            || count_code_points(label) > longest_label) {
            return std::nullopt;
        }
        choices.options.push_back({{"label", std::move(label)}});
    }
    if (choices.options.size() < 2 || choices.options.size() > 5) return std::nullopt;
    return choices;
}

}

void add_choice_question(Json& plan)
{
    const std::string& reply = get_json_str(plan, "reply");
    if (!get_json_array(plan, "questions").empty() || plan.contains("wireStyle")
        || has_canvas_operations(plan) || contains_any(reply, {"```"})
        || !contains_any(reply, {"选择", "选一种", "选哪", "哪一种", "回复编号"})) {
        return;
    }
    auto choices = read_choices(reply);
    if (!choices) return;
    plan["reply"] = choices->intro.empty() ? "请选择一个方向。" : std::move(choices->intro);
    plan["questions"] = Json::array({{{"id", "choice"}, {"prompt", "你更喜欢哪一种？"}, {"multiple", false},
        {"options", std::move(choices->options)}}});
}
