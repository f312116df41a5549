#pragma once

#include "support/request.h"

namespace support {

/// A request with a JSON body, as a handler gets it.
inline http::Request make_json_request(const Json& body, http::Pairs parameters = {})
{
    return make_request("POST", "/", {{"content-type", "application/json"}}, json_value_to_string(body),
        std::move(parameters));
}

inline Json json_of(const http::Response& response)
{
    return parse_json(std::get<std::string>(response.body));
}

}
