#include "nodes/media_tools.h"

#include "media/tools.h"

http::Response handle_media_tools_status(AppState& state, const http::Request&)
{
    return http::json(200, describe_media_tools(state));
}

http::Response handle_media_tools_download(AppState& state, const http::Request&)
{
    start_media_tools_download(state);
    return http::json(202, describe_media_tools(state));
}
