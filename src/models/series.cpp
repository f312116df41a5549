#include "models/series.h"

#include "base/resources.h"

const Json& build_model_series_table()
{
    static const Json table = parse_json(resource_text("models/series.json"));
    return table;
}

const Json& find_model_series(std::string_view id)
{
    for (const Json& row : build_model_series_table()) {
        if (get_json_str(row, "id") == id) return row;
    }
    return get_json_member(nullptr, id);
}
