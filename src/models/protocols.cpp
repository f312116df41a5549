#include "models/protocols.h"

#include "base/resources.h"

const Json& build_protocol_options()
{
    static const Json options = parse_json(resource_text("models/protocols.json"));
    return options;
}
