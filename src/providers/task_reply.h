#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "providers/route.h"

/// What providers say about a task, each under keys of its own.

std::optional<std::string> extract_upstream_task_id(const Json& reply);

/// Why a task failed, fit to be stored and shown: without the keys of the route, at most 500 characters.
std::string extract_upstream_error_text(const Json& reply, const UpstreamRoute& route);

/// In ASCII lower case; empty when the reply names none.
std::string extract_upstream_task_status(const Json& reply);

/// False as well for a reply without a status: the task may still run.
bool is_upstream_task_failed(const Json& reply);

/// Why a provider's answer without a result has ended without one; nothing while its task still runs. Fit to
/// be stored and shown.
std::optional<std::string> explain_missing_output(const UpstreamRoute& route, const Json& reply);
