#include "providers/hosts.h"

#include <cstdlib>

#include "base/json.h"
#include "base/resources.h"
#include "store/files.h"

namespace {

Json read_hosts()
{
    Json hosts = parse_json(resource_text("providers/hosts.json"));
    if (const char* const file = std::getenv("LUMETRA_PROVIDER_HOSTS")) {
        hosts.update(parse_json(read_file(file)));
    }
    return hosts;
}

}

const std::string& provider_host(const char* name)
{
    static const Json hosts = read_hosts();
    return get_json_str(hosts, name);
}
