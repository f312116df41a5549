#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include <nlohmann/json.hpp>

using Json = nlohmann::json;

/// A parsed document that several readers share. Whoever wants to change it copies it first.
using SharedJson = std::shared_ptr<const Json>;

/// Parses exactly one JSON value. Foreign text may be anything, so more than 128 levels of nesting
/// are refused like any other syntax error. Throws InternalError with the position of the fault.
Json parse_json(std::string_view text);

/// The compact text: keys in ascending byte order, UTF-8 unescaped. Broken UTF-8 becomes U+FFFD.
std::string json_value_to_string(const Json& value);

/// The member `key` of an object; null when `value` is no object or has no such member.
const Json& get_json_member(const Json& value, std::string_view key);

/// The text under `key`; empty when it is missing or no text. Valid as long as `value`.
const std::string& get_json_str(const Json& value, std::string_view key);
/// Of a temporary the text is a copy.
std::string get_json_str(Json&& value, std::string_view key);

/// A text without white space around it; empty when `value` is no text.
std::string get_trimmed_str(const Json& value);
/// The same of the member `key`; `fallback` when it is empty.
std::string get_trimmed_str(const Json& value, std::string_view key, std::string_view fallback = {});

/// The array under `key`; an empty one when it is missing or no array. Valid as long as `value`.
const Json& get_json_array(const Json& value, std::string_view key);

/// The object under `key`; an empty one when it is missing or no object. Valid as long as `value`.
const Json& get_json_object(const Json& value, std::string_view key);

/// The first element of a list with this text under "id"; null when there is none, and for an empty text.
const Json* find_by_id(const Json& list, std::string_view id);
Json* find_by_id(Json& list, std::string_view id);
const Json* find_by_id(const Json&& list, std::string_view id) = delete;

/// True only for the boolean true under `key`.
bool get_json_flag(const Json& value, std::string_view key);

/// A whole number of at least 0, whichever of nlohmann's two integer forms holds it. 1.0 is none.
std::optional<std::uint64_t> as_unsigned(const Json& value);

/// The largest whole number that every reader of JSON keeps exactly.
inline constexpr std::uint64_t largest_json_count = (std::uint64_t(1) << 53) - 1;

/// A whole number from 0 to largest_json_count. 1.0 is none.
std::optional<std::uint64_t> as_count(const Json& value);

/// A whole number that fits 64 bits with a sign. 1.0 is none.
std::optional<std::int64_t> as_signed(const Json& value);

/// Equal in kind and value, at every depth: 1 and 1.0 differ, which operator== does not see.
bool json_equal(const Json& left, const Json& right);

/// True when `list` is an array with an element that is json_equal to `value`.
bool is_json_value_in_list(const Json& value, const Json& list);

/// `patch` merged into `base`: objects member by member, elements of arrays by their `id`; an array
/// in the patch is the whole new list; everything else, null included, replaces what was there.
Json merge_json_values(const Json& base, Json patch);

/// An object without some of its members, which are not copied first.
Json copy_without(const Json& object, std::initializer_list<std::string_view> keys);

/// The non-empty text under `key`, else InternalError "参数 {} 无效".
const std::string& require_str_field(const Json& value, std::string_view key);

/// The whole number from 0 to 4294967295 under `key`, else InternalError "参数 {} 无效".
std::uint32_t require_u32_field(const Json& value, std::string_view key);

/// Null when there is no text.
Json make_optional_json_string(const std::optional<std::string>& text);

/// The first text that one of the paths leads to, even an empty one; null when none does. "/data/0/id" is the
/// `id` of the first element of `data`.
const std::string* find_json_text(const Json& value, std::initializer_list<const char*> paths);
