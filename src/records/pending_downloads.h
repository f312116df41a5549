#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "store/state.h"

/// Addresses of results that an older work still waits for: "pending-image-downloads/{generationId}.json".

/// Throws ApiError 404 "这条历史记录不存在" when the id is no UUID.
std::filesystem::path resolve_pending_downloads_path(const AppState& state, std::string_view generation_id);

/// Empty when there is no record. Throws ApiError 400 for a damaged one.
std::vector<std::string> read_pending_downloads_record(const DataLock& lock, std::string_view generation_id);

/// The addresses of all outputs that are not saved yet, in their order.
std::vector<std::string> collect_pending_image_urls(const Json& outputs);

/// Makes the record say what the journal still waits for. Throws InternalError.
void write_pending_downloads_file(const DataLock& lock, const Json& journal);
