#include "models/series.h"

#include <algorithm>

#include "base/resources.h"

const Json& build_model_series_table()
{
    static const Json table = parse_json(resource_text("models/series.json"));
    return table;
}

const Json& find_model_series(std::string_view id)
{
    static const Json none;
    const Json* const row = find_by_id(build_model_series_table(), id);
    return row ? *row : none;
}

bool is_series_of_kind(std::string_view kind, std::string_view series)
{
    return !series.empty() && get_json_str(find_model_series(series), "kind") == kind;
}

std::string_view default_series_of_kind(std::string_view kind)
{
    struct Default {
        std::string_view kind, series;
    };
    constexpr Default defaults[]
        = {{"image", "other"}, {"video", "video-other"}, {"audio", "minimax-speech"}, {"chat", "chat-other"}};
    const auto found = std::ranges::find(defaults, kind, &Default::kind);
    return found == std::end(defaults) ? std::string_view() : found->series;
}
