#pragma once

#include "base/json.h"
#include "generation/intake.h"

/// An order as it goes out over one connection.
struct FittedOrder {
    const GenerationOrder& order;
    const Json& journal;
};

/// Whether the same comes of an order over a model's next connection: what was chosen on the card was offered
/// for the first one, and others may make it smaller or of another shape, or drop a part of it in silence.
bool makes_the_same(const FittedOrder& chosen, const FittedOrder& backup);

/// Why a connection with that price does not step in by itself: the button named `agreed` for each result.
/// Empty when it may.
std::string explain_dearer(const Json& price, const Json& agreed);
