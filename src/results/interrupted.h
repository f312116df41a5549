#pragma once

#include <optional>
#include <string>

#include "base/json.h"

/// How a request has ended of which nobody can tell whether it was paid.
struct Interruption {
    std::string message; // all that is known, in one text
    std::string words; // what the service itself said; often empty
    bool has_task = false; // the number of a task is kept, which may still be asked for
};

/// Nothing while the request may still get its answer, and when it has brought a result.
std::optional<Interruption> explain_interrupted_journal(const Json& journal);
