#pragma once

#include "base/json.h"
#include "models/effective.h"
#include "providers/route.h"

/// Brings the entry of a model (models/entries.h) to what arrives when it is ordered, so that nobody is
/// offered anything else:
///   "resolutions"  those that the model makes. A price of another one counts for what is made in its place
///   "shapes"       those that it makes, ["3:2", …]; empty where none can be chosen, missing where any may be
///   "pictures"     {"least", "most"}: how many an order takes; missing where nobody knows. Of films also
///                  "references": from so many on they may be no frames (PictureCount)
///   "editsAt4K"    false where 4K is for words alone; mostly missing
///   "refusal"      why no order of a card is taken; mostly missing
///   "lastFrameMode"    the dearer mode in which films with a last frame are made; mostly missing
void fit_offer(Json& entry, const EffectiveSettings& settings);

/// What one picture costs in yuan, as cards show it and the journal keeps it; null when nobody said.
Json find_picture_price(const UpstreamRoute& route, std::string_view resolution);

/// The entries of all models that can be offered, with what each of them makes (list_effective_models).
Json list_offered_models(const EffectiveSettings& settings);
