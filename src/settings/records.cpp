#include "settings/records.h"

#include "base/error.h"

Json::array_t& connection_list(Json& settings)
{
    if (!get_json_member(settings, "connections").is_array()) throw bad_request_error("连接列表数据结构异常");
    return settings["connections"].get_ref<Json::array_t&>();
}

std::string make_record_id(const Json& list, std::string first, const std::string& next)
{
    std::string id = std::move(first);
    for (int number = 1; find_by_id(list, id); ++number) id = next + '_' + std::to_string(number);
    return id;
}
