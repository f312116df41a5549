#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "providers/route.h"

/// What the answers of services mean. Each service says it under keys of its own, and relays add theirs. All
/// texts are fit to be stored and shown: without the keys of the route, each at most 500 characters long.

/// What has become of an order.
enum class OrderOutcome {
    results,
    task, // to be asked for its results
    refused, // nothing was made, nor is it charged
    unavailable, // the same, since the connection can't take any order: see Unavailable
    held_back, // the same, for what the order says or shows: the next one would meet it as well
    words, // a model has written something in the place of a picture
    unclear, // it may have been paid, and nobody can say what became of it
};

struct OrderAnswer {
    OrderOutcome outcome;
    std::vector<std::string> results; // as extract_output_refs gives them
    std::string task_id;
    std::string text; // why there is neither
    std::string words; // what the service itself says in an unclear answer; often empty
};

/// Reads the answer to an order. `kind` is "image" or "video". Results are moved out of the reply.
OrderAnswer read_order_answer(const UpstreamRoute& route, Json& reply, std::string_view kind);

/// The same for services that do nothing but start a task: its id; empty when the reply names none. Throws
/// upstream_rejected_error when the order was refused.
std::string read_started_task(const UpstreamRoute& route, const Json& reply);

/// How a task stands.
enum class TaskState {
    has_results,
    running,
    unlisted, // the same, though the service doesn't know it; perhaps not yet
    unanswered, // the same: the question was refused, not the work
    failed,
    lost, // it has ended without a result or a failure, and may have been paid
};

struct TaskAnswer {
    TaskState state;
    std::vector<std::string> results; // as extract_output_refs gives them
    std::string text; // why there is none; often empty while there may be one
};

/// Reads the answer to a question about a task, likewise.
TaskAnswer read_task_answer(const UpstreamRoute& route, Json& reply, std::string_view kind);

/// True when the task has ended well, whether or not the reply names its result.
bool is_upstream_task_done(const Json& reply);

/// The id of the task that an order has started; nothing when the reply names none.
std::optional<std::string> extract_upstream_task_id(const UpstreamRoute& route, const Json& reply);

/// What a service says of a failure.
std::string extract_upstream_error_text(const Json& reply, const UpstreamRoute& route);
