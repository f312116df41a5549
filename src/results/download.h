#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "store/state.h"

/// Notes all results of one submission in the journal and saves it once, before any of them is fetched. One
/// that is here already stays.
void note_results(
    AppState& state, Json& journal, std::vector<std::string> references, std::uint64_t submission);

/// Fetches into the journal folder what is noted and not here yet, beginning with that place in `outputs`. A
/// result that cannot be fetched or stored now is noted in `errors` and waits for the next call. So does one
/// that is no picture; of those only the reasons are returned, by their numbers, and they are fetched again
/// only the last time, when nothing else is awaited. What is certainly no film where one was ordered counts
/// as a failed fetch. Throws InternalError when the disk takes nothing now.
std::map<std::uint64_t, std::string> fetch_results(
    AppState& state, Json& journal, std::size_t first = 0, bool is_last_time = true);

/// Some providers send a cover picture beside a film. Once the film is there, the picture is left out for
/// good: the work would never end. Changes the journal in memory only.
void leave_out_covers(Json& journal);

/// Adds "结果下载待恢复：{message}" to the journal's `errors`, each text once.
void note_failed_download(Json& journal, const std::string& message);

/// The place of the k-th result of one submission among all results of the request.
std::uint64_t output_number(const Json& journal, std::uint64_t submission, std::uint64_t k);

/// Adds what a hosted answer cost, each transaction once. Changes the journal in memory only.
void merge_hosted_billing(Json& journal, const Json& reply);
