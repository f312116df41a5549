#pragma once

#include <string>

#include "http/response.h"

/// A file that nobody keeps a copy of. A content type that cannot stand in a header becomes
/// "application/octet-stream".
http::Response binary_no_store_response(std::string bytes, std::string content_type);
