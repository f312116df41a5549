#pragma once

#include "base/json.h"

/// Models that list numbered choices in their text, although they were told to ask: the list becomes a
/// question with options. `plan` is the model's plan with all its lists; it stays as it is when it asks
/// already, changes something, or when its text is no such list.
void add_choice_question(Json& plan);
