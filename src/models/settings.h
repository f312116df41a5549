#pragma once

#include <cstddef>
#include <initializer_list>
#include <string>
#include <string_view>
#include <unordered_set>

#include "base/json.h"

/// The model settings, "apiSettingsV2" of the application data document:
///   {"version": 2, "connections": […], "models": […], "routes": {model id: […]}, "updatedAt": time}

/// True when `settings` is an object whose version is the integer 2.
bool is_api_settings_v2(const Json& settings);

/// The repairs below, in their order. True when one of them changed something.
bool repair_api_settings(Json& settings);

/// Adds missing built-in models, repairs known labels and puts built-in image models into the order
/// of the catalog. True when `models` differs afterwards.
bool normalize_settings_models(Json& settings);

/// Gives connections with a copy mark in their name a free name without it. True when one was renamed.
bool clean_connection_copy_names(Json& settings);

/// A key without what comes along when it is copied: white space around it, and characters that nobody sees,
/// such as U+200B and U+FEFF.
std::string clean_api_key(std::string_view typed);

/// Takes what nobody sees out of a connection's key, and "Bearer " off it: its header has that already. A
/// header of the user's own has only what was typed. True when the key was changed.
bool clean_connection_key(Json& connection);

/// Removes the retired tool models and their routes. True when something changed.
bool prune_retired_models(Json& settings);

bool is_retired_tool_model_id(std::string_view id);

/// Puts a route behind the others of a model. A connection stands once with a model, and orders go on as by
/// the first route over it: it only gets the prices that it lacks, from a second one that leads to the same
/// model. `own_name` is what a route without a name orders.
void add_model_route(Json& routes, Json route, const std::string& own_name);

/// What a model is called by services where its route says nothing else.
std::string find_own_name(const Json& models, const std::string& id);

/// Earlier imports have bound some connections twice to a model. They count as one, in the "routes" of
/// settings that are read or changed; those that are stored stay as they are.
void join_doubled_routes(Json& routes_by_model, const Json& models);

/// The name without "（副本）" and "(副本)", wherever they stand. A name that is nothing else stays.
std::string strip_copy_suffix(std::string_view name);

/// The name, or the name with the first free number from 2 on. `taken` holds names in lower case and
/// gets the result.
std::string make_unique_connection_name(const std::string& name, std::unordered_set<std::string>& taken);

/// 1 to 80 letters, digits, "-" and "_".
bool is_valid_config_id(std::string_view id);

/// The first `length` hexadecimal digits of the SHA-256 of the texts, joined by a NUL character. Ids made
/// from it are the same at every run.
std::string make_short_hash_id(std::initializer_list<std::string_view> texts, std::size_t length);

/// True for the ways in which a connection can send its key.
bool is_auth_mode(std::string_view mode);

/// True when `other` authenticates by `auth_mode` and, for "custom-header", with the header of `connection`.
bool is_same_auth_settings(std::string_view auth_mode, const Json& connection, const Json& other);
