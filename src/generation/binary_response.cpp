#include "generation/binary_response.h"

http::Response binary_no_store_response(std::string bytes, std::string content_type)
{
    if (!http::is_header_text(content_type)) content_type = "application/octet-stream";
    http::Response response = http::bytes(200, std::move(content_type), std::move(bytes));
    response.headers.add("cache-control", "private, no-store");
    response.headers.add("x-content-type-options", "nosniff");
    return response;
}
