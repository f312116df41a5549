#pragma once

#include "base/json.h"

/// What the page shows about updates at the start: the notes up to this version, those that are new to the
/// user after `settings` (updates.json), and a state in which nothing was looked for yet.
Json make_update_state(
    const Json& release_notes, const Json& settings, const std::string& version, bool enabled);
