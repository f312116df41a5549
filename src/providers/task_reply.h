#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "http/request.h"
#include "providers/route.h"

/// What providers say about a task, each under keys of its own.

std::optional<std::string> extract_upstream_task_id(const Json& reply);

/// Why a task failed, fit to be stored and shown: without the keys of the route, at most 500 characters.
std::string extract_upstream_error_text(const Json& reply, const UpstreamRoute& route);

/// In ASCII lower case; empty when the reply names none.
std::string extract_upstream_task_status(const Json& reply);

/// False as well for a reply without a status: the task may still run.
bool is_upstream_task_failed(const Json& reply);

/// True when a query has exactly one pair named "id" and this value is it.
bool is_only_query_id(const http::Pairs& query, std::string_view id);

/// The address of Google's interactions, to which "/" and an id are added for a query.
std::string build_interactions_url(const UpstreamRoute& route);

/// An ADAI result path as an address: "upload/…" lies in the provider's file store.
std::string adai_result_url(const std::string& path);

/// The result and the preview of one item of an ADAI task, which is a text or an object.
std::optional<std::string> adai_item_url(const Json& item);
std::optional<std::string> adai_preview_url(const Json& item);

/// The ids of the objects in an ADAI list that have one.
std::vector<std::string> adai_item_ids(const Json& items);
