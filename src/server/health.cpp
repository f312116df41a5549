#include "server/health.h"

http::Response get_health(AppState&, const http::Request&)
{
    return http::json(200, {{"app", "marvellum-desktop"}, {"runtime", server_runtime}});
}
