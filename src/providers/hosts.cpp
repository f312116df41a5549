#include "providers/hosts.h"

#include <cstdlib>

#include "base/json.h"
#include "base/resources.h"
#include "store/files.h"

std::string provider_host(const char* name)
{
    if (const char* const file = std::getenv("LUMETRA_PROVIDER_HOSTS")) {
        const Json hosts = parse_json(read_file(file));
        if (hosts.contains(name)) return get_json_str(hosts, name);
    }
    static const Json built_in = parse_json(resource_text("providers/hosts.json"));
    return get_json_str(built_in, name);
}
