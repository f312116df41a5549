#pragma once

#include "base/json.h"
#include "models/legacy/draft.h"

/// Adds the speech, transcription and chat models of the older canvas services, with their routes.
void add_legacy_services(LegacyDraft& draft, const Json& provider_settings);
