#pragma once

#include <string>

#include "http/request.h"

namespace http {

/// The text of a JSON body, for whoever reads it by stricter rules than Request::json. Throws Refusal: 415
/// without a JSON content type, 413 over the limit.
std::string json_text(const Request& request);

}
