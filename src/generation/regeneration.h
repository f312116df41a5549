#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "base/time.h"

/// The rules of making a finished 768P video once more at 2K, at the provider that made it. Each video has
/// one journal for this, since each attempt may cost money.

/// Names that journal: "h3-2k:{generationId}:{assetId}".
std::string regeneration_request_id(const Json& work, const std::string& asset_id);

/// The provider's task that made a video of the history; nothing when the video does not qualify. `journal`
/// is that of its work.
std::optional<std::string> read_h3_regeneration_source(
    const Json& work, const Json& journal, const std::string& asset_id, TimePoint now);

/// True when the journal of a new version says that ordering it failed.
bool is_refused_regeneration(const Json& journal);

/// Only after a failure that certainly started nothing may a new version be ordered again.
bool is_regeneration_retry_allowed(const Json& journal);
