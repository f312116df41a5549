#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "providers/route.h"

/// Told at the beginning of an answer and after each piece of it. The total is missing when the server does
/// not declare it.
using FetchProgress = std::function<void(std::uint64_t received, std::optional<std::uint64_t> total)>;

/// Gets a result that extract_output_refs found, piece by piece: decoded from a "data:" URL, or fetched. What
/// lies on the server of the connection that made it may want the key, which goes nowhere else. Throws
/// ApiError 502 without a code, also when there are more than `limit` bytes; the result can be fetched again
/// later.
void fetch_result(std::string_view ref, std::uint64_t limit, const UpstreamRoute* route,
    const std::function<void(std::string_view piece)>& take, const FetchProgress& progress = nullptr);

/// The same into memory.
std::string fetch_result_bytes(std::string_view ref, std::uint64_t limit,
    const UpstreamRoute* route = nullptr, const FetchProgress& progress = nullptr);

/// The same for a result that nobody can ask for later, since nothing notes where it is: tries again for up
/// to a minute.
std::string fetch_only_result(
    std::string_view ref, std::uint64_t limit, const UpstreamRoute* route = nullptr);
