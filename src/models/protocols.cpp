#include "models/protocols.h"

#include "base/resources.h"

const Json& build_protocol_options()
{
    static const Json options = parse_json(resource_text("models/protocols.json"));
    return options;
}

bool is_protocol_of_kind(std::string_view kind, std::string_view protocol)
{
    return find_by_id(get_json_array(build_protocol_options(), kind), protocol);
}
