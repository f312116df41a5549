#include "assistant/short_ids.h"

namespace {

constexpr std::size_t whole_length = 36;
constexpr std::size_t short_length = 8;

}

ShortIds::ShortIds(const Json& dataflow)
{
    for (const char* part : {"nodes", "links", "notes", "groups"}) {
        for (const Json& item : get_json_array(dataflow, part)) {
            const std::string& id = get_json_str(item, "id");
            if (id.size() != whole_length) continue;
            const auto [known, is_new] = whole_.emplace(id.substr(0, short_length), id);
            if (is_new)
                short_.emplace(id, known->first);
            else
                short_.erase(known->second); // both stay whole
        }
    }
}

std::string ShortIds::shorten(std::string_view json) const
{
    return replace(json, short_, whole_length);
}

std::string ShortIds::restore(std::string_view json) const
{
    return replace(json, whole_, short_length);
}

/// Replaces texts of that length that stand alone in quotes.
std::string ShortIds::replace(std::string_view json, const Names& names, std::size_t length)
{
    std::string result;
    std::size_t done = 0;
    for (std::size_t at = json.find('"'); at != json.npos; at = json.find('"', at + 1)) {
        const std::size_t end = at + 1 + length;
        if (end >= json.size() || json[end] != '"') continue;
        const auto name = names.find(std::string(json.substr(at + 1, length)));
        if (name == names.end()) continue;
        result.append(json.substr(done, at + 1 - done)).append(name->second);
        at = done = end;
    }
    return result.append(json.substr(done));
}
