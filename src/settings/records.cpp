#include "settings/records.h"

#include <algorithm>

#include "base/error.h"

Json* find_record(Json& settings, const char* list, std::string_view id)
{
    if (!get_json_member(settings, list).is_array()) return nullptr;
    Json& records = settings[list];
    const auto found
        = std::ranges::find_if(records, [&](const Json& record) { return get_json_str(record, "id") == id; });
    return found == records.end() ? nullptr : &*found;
}

Json::array_t& connection_list(Json& settings)
{
    if (!get_json_member(settings, "connections").is_array()) throw bad_request_error("连接列表数据结构异常");
    return settings["connections"].get_ref<Json::array_t&>();
}

std::string make_record_id(const Json& list, std::string first, const std::string& next)
{
    const auto is_taken = [&](const std::string& id) {
        return std::ranges::any_of(
            list, [&](const Json& record) { return get_json_str(record, "id") == id; });
    };
    std::string id = std::move(first);
    for (int number = 1; is_taken(id); ++number) id = next + '_' + std::to_string(number);
    return id;
}
