#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/json.h"
#include "store/state.h"

/// A fetched result that is no picture. It stays in the journal like one that is still to be fetched, and
/// nothing is noted.
class ResultNotPicture : public ApiError {
public:
    using ApiError::ApiError;
};

/// Fetches one result into the journal folder. Records it in the journal first, and saves that. A fetch that
/// fails is noted in `errors` and is no failure: the result waits for the recovery. So does what is certainly
/// no film where one was ordered. Throws ResultNotPicture with status 400, and InternalError when the file
/// cannot be stored or the journal cannot be saved.
void download_generation_outputs(
    AppState& state, Json& journal, std::string reference, std::uint64_t output_index);

/// Some providers send a cover picture beside a film. Once the film is there, the picture is left out for
/// good: the work would never end. Changes the journal in memory only.
void leave_out_covers(Json& journal);
bool is_left_out(const Json& output);

/// Adds "结果下载待恢复：{message}" to the journal's `errors`, each text once.
void note_failed_download(Json& journal, const std::string& message);

/// The place of the k-th result of one submission among all results of the request.
std::uint64_t output_number(const Json& journal, std::uint64_t submission, std::uint64_t k);

/// Adds what a hosted answer cost, each transaction once. Changes the journal in memory only.
void merge_hosted_billing(Json& journal, const Json& reply);
