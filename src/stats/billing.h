#pragma once

#include "stats/records.h"

/// The gateway's summary of the hosted account with its usage summed up by day and by model. Throws ApiError
/// 400 "账单金额无效" rather than show a wrong sum.
Json build_billing_stats(Json summary, const DayWindow& window);
