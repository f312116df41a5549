#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

/// The first record with this id in a list of the model settings ("connections" or "models"); null when
/// there is none.
Json* find_record(Json& settings, const char* list, std::string_view id);

/// The connections of the settings. Throws ApiError 400 when they are no list.
Json::array_t& connection_list(Json& settings);

/// A new id for a record of the list: `first`, or when that is taken the first free one of `next`_1,
/// `next`_2 and so on.
std::string make_record_id(const Json& list, std::string first, const std::string& next);
