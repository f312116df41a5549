#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "providers/route.h"

/// What providers say about a task, each under keys of its own.

/// The id of the task that an order has started; nothing when the reply names none.
std::optional<std::string> extract_upstream_task_id(const UpstreamRoute& route, const Json& reply);

/// Why a task failed, fit to be stored and shown: without the keys of the route, at most 500 characters.
std::string extract_upstream_error_text(const Json& reply, const UpstreamRoute& route);

/// In ASCII lower case; empty when the reply names none.
std::string extract_upstream_task_status(const Json& reply);

/// False as well for a reply without a status: the task may still run.
bool is_upstream_task_failed(const Json& reply);

/// True while the task certainly waits or runs. What the reply names by then is no result yet, but perhaps a
/// preview, or what was sent.
bool is_upstream_task_running(const Json& reply);

/// True when the task has ended well, whether or not the reply names its result.
bool is_upstream_task_done(const Json& reply);

/// Why nothing will come of an order that was answered, but without a result: the provider speaks of a
/// failure. Fit to be stored and shown.
std::optional<std::string> explain_failed_order(const UpstreamRoute& route, const Json& reply);

/// The same for the answer to a question about a task, where an error alone may pass.
std::optional<std::string> explain_failed_task(const UpstreamRoute& route, const Json& reply);

/// What a language model says in the place of a result, fit to be stored and shown; empty when it says
/// nothing.
std::string extract_words_for_result(const UpstreamRoute& route, const Json& reply);

/// What a service says in an answer that holds neither a result nor a task, nor speaks of a failure in a
/// known form. Fit to be stored and shown; empty when it says nothing, or that all is well.
std::string extract_unclear_words(const UpstreamRoute& route, const Json& reply);

/// What is known of a task that has ended without a result and without a failure: it may have been paid.
/// Nothing while it still runs. Fit to be stored and shown.
std::optional<std::string> explain_missing_output(const UpstreamRoute& route, const Json& reply);
