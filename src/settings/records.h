#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

/// The connections of the settings. Throws ApiError 400 when they are no list.
Json::array_t& connection_list(Json& settings);

/// A new id for a record of the list: `first`, or when that is taken the first free one of `next`_1,
/// `next`_2 and so on.
std::string make_record_id(const Json& list, std::string first, const std::string& next);
