#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

/// Told at the beginning of an answer and after each piece of it. The total is missing when the server does
/// not declare it.
using FetchProgress = std::function<void(std::uint64_t received, std::optional<std::uint64_t> total)>;

/// The bytes of a result that extract_output_refs found: decoded from a "data:" URL, or fetched without any
/// key. Throws ApiError 502 without a code, also when there are more than `limit` bytes; the result can
/// be fetched again later.
std::string fetch_result_bytes(
    std::string_view ref, std::uint64_t limit, const FetchProgress& progress = nullptr);

/// The same for a result that nobody can ask for later, since nothing notes where it is: tries again for up
/// to a minute.
std::string fetch_only_result(std::string_view ref, std::uint64_t limit);
