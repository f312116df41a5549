/*
 * Makes an entry for each distinct id, then fills it with pointers from generations and assets.
 * Keys compare by JSON value, not by address, and point to the caller's ids, which must outlive
 * the result.
 */
#include "stats/works.h"

Works find_works(const Json& document, std::string_view user_id, const std::vector<const Json*>& ids)
{
    Works works;
    for (const Json* id : ids) works.try_emplace(id);
    for (const Json& generation : get_json_array(document, "generations")) {
        const auto work = works.find(&get_json_member(generation, "id"));
        // The first match of this user stays.
        if (work == works.end() || work->second.generation) continue;
        if (get_json_str(generation, "userId") == user_id) work->second.generation = &generation;
    }
    for (const Json& file : get_json_array(document, "assets")) {
        const auto work = works.find(&get_json_member(file, "generationId"));
        if (work != works.end()) work->second.files.push_back(&file);
    }
    return works;
}
