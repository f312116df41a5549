#include "base/text.h"
#include "base/url.h"
#include "base/url_host.h"
#include "providers/call.h"
#include "providers/families.h"
#include "providers/hosts.h"
#include "providers/image_protocols.h"
#include "providers/output_size.h"

namespace {

/// The provider answers from several hosts below its domain.
bool is_flux2_host(const std::string& host)
{
    return is_host_below(host, provider_host("flux2Domain"));
}

/// Whether the key may go there: to the connection's own server, or from one of the maker's to another.
bool may_poll(const Url& polling, const Url& connection)
{
    if (!polling.username.empty() || !polling.password.empty()) return false;
    if (polling.origin() == connection.origin()) return true;
    return polling.scheme == "https" && connection.scheme == "https" && polling.port == 0
        && connection.port == 0 && is_flux2_host(polling.host) && is_flux2_host(connection.host);
}

}

Json order_flux2(Submission& submission)
{
    const auto& [files, state, route, journal, settings] = submission;
    JsonBody body;
    body.value = {{"prompt", settings.prompt}};
    if (!find_model_family(route).has_shape_field) {
        const OutputSize size = parse_output_size(settings.size_text, settings.resolution);
        body.value.update({{"width", size.width}, {"height", size.height}});
    } else if (settings.aspect_ratio != "auto") {
        body.value["aspect_ratio"] = settings.aspect_ratio;
    }
    for (std::size_t i = 0; i < files.references.size(); ++i) {
        const std::string key = i == 0 ? "input_image" : "input_image_" + std::to_string(i + 1);
        body.value[key] = body.base64(files.references[i]);
    }
    const std::string url = route_url(route, "/v1/{model}");
    return post_upstream_json(
        replace_all(url, "{model}", form_encode(route.upstream_model_id)), std::move(body), route);
}

std::string resolve_flux2_polling_url(std::string_view base, const Json& task)
{
    const auto connection = parse_http_url(base);
    const auto polling = parse_http_url(get_json_str(task, "pollingUrl"));
    if (connection && polling && may_poll(*polling, *connection)) return polling->text();
    // Relays pass on an address where only their own key is good, or none at all.
    return join_api_url(base, "/v1/get_result") + "?id=" + form_encode(get_json_str(task, "taskId"));
}

Json ask_flux2(const AppState&, const UpstreamRoute& route, const Json& task)
{
    return get_upstream_json(resolve_flux2_polling_url(route.base, task), route);
}

bool has_flux2_ended(std::string_view status, const Json&)
{
    return status == "ready";
}
