#pragma once

#include <string_view>
#include <vector>

#include "stats/records.h"

/// The tokens that the user's calls to language models have used: altogether, by day, by model, and call by
/// call. The records have passed validate_token_usage_record.
Json build_token_usage_stats(
    const std::vector<Json>& records, std::string_view user_id, const DayWindow& window);
