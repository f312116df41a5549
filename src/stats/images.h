#pragma once

#include <string_view>
#include <vector>

#include "stats/records.h"
#include "store/works.h"

/// The user's picture generations: how many, with which models and at what cost, by day and call by call. The
/// logs have passed validate_call_log_record; `works` tells what became of each call.
Json build_image_usage_stats(
    const std::vector<Json>& logs, const Works& works, std::string_view user_id, const DayWindow& window);
