#pragma once

#include <algorithm>

#include "store/files.h"
#include "store/state.h"

/// What app-data.json holds, the works included, as another program reads it.
inline Json stored_app_data(const AppState& state)
{
    return read_json_guarded(state.data_root / "app-data.json");
}

/// Replaces members of it, as another program does.
inline void put_app_data(const AppState& state, const Json& members)
{
    const auto path = state.data_root / "app-data.json";
    Json document = identify_file(path) ? read_json_guarded(path) : Json::object();
    document.update(members);
    write_json_file(path, document);
}

inline bool has_generation(const Json& document, const std::string& id)
{
    return std::ranges::any_of(
        document["generations"], [&](const Json& work) { return get_json_str(work, "id") == id; });
}
