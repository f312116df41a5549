#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

/// Every result in a provider's reply, in order and without repeats: addresses, and "data:" URLs with
/// Base64. `kind` is "image" or "video". `base` is the connection's address: relays may name a result by its
/// path there, or by the address that it has inside of them. Large texts are moved out of the reply, which is
/// of no further use once a result was found; without one it stays as it is.
std::vector<std::string> extract_output_refs(Json& reply, std::string_view kind, std::string_view base);
