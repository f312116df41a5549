#include "base/json.h"

#include <algorithm>
#include <unordered_map>

#include "base/error.h"
#include "base/text.h"

std::string json_value_to_string(const Json& value)
{
    return value.dump(-1, ' ', false, Json::error_handler_t::replace);
}

const Json& get_json_member(const Json& value, std::string_view key)
{
    static const Json null;
    if (!value.is_object()) return null;
    const auto member = value.find(key);
    return member == value.end() ? null : *member;
}

const std::string& get_json_str(const Json& value, std::string_view key)
{
    static const std::string empty;
    const Json& member = get_json_member(value, key);
    return member.is_string() ? member.get_ref<const std::string&>() : empty;
}

std::string get_json_str(Json&& value, std::string_view key)
{
    return get_json_str(std::as_const(value), key);
}

std::string get_trimmed_str(const Json& value)
{
    return value.is_string() ? std::string(trim(value.get_ref<const std::string&>())) : std::string();
}

std::string get_trimmed_str(const Json& value, std::string_view key, std::string_view fallback)
{
    std::string text = get_trimmed_str(get_json_member(value, key));
    return text.empty() ? std::string(fallback) : text;
}

const Json& get_json_array(const Json& value, std::string_view key)
{
    static const Json empty = Json::array();
    const Json& member = get_json_member(value, key);
    return member.is_array() ? member : empty;
}

const Json& get_json_object(const Json& value, std::string_view key)
{
    static const Json empty = Json::object();
    const Json& member = get_json_member(value, key);
    return member.is_object() ? member : empty;
}

const Json* find_by_id(const Json& list, std::string_view id)
{
    if (!list.is_array() || id.empty()) return nullptr;
    const auto found
        = std::ranges::find_if(list, [&](const Json& element) { return get_json_str(element, "id") == id; });
    return found == list.end() ? nullptr : &*found;
}

Json* find_by_id(Json& list, std::string_view id)
{
    return const_cast<Json*>(find_by_id(std::as_const(list), id));
}

bool get_json_flag(const Json& value, std::string_view key)
{
    const Json& member = get_json_member(value, key);
    return member.is_boolean() && member.get<bool>();
}

std::optional<std::uint64_t> as_unsigned(const Json& value)
{
    if (value.is_number_unsigned()) return value.get<std::uint64_t>();
    if (value.is_number_integer() && value.get<std::int64_t>() >= 0) return value.get<std::uint64_t>();
    return std::nullopt;
}

std::optional<std::uint64_t> as_count(const Json& value)
{
    const auto number = as_unsigned(value);
    return number && *number <= largest_json_count ? number : std::nullopt;
}

std::optional<std::int64_t> as_signed(const Json& value)
{
    if (!value.is_number_integer()) return std::nullopt;
    if (value.is_number_unsigned() && value.get<std::uint64_t>() > INT64_MAX) return std::nullopt;
    return value.get<std::int64_t>();
}

bool json_equal(const Json& left, const Json& right)
{
    if (left.is_number() && right.is_number()) {
        return left.is_number_float() == right.is_number_float() && left == right;
    }
    if (left.type() != right.type()) return false;
    if (left.is_array()) {
        return std::equal(left.begin(), left.end(), right.begin(), right.end(), json_equal);
    }
    if (left.is_object()) {
        const auto& a = left.get_ref<const Json::object_t&>();
        const auto& b = right.get_ref<const Json::object_t&>();
        return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](const auto& x, const auto& y) {
            return x.first == y.first && json_equal(x.second, y.second);
        });
    }
    return left == right;
}

bool is_json_value_in_list(const Json& value, const Json& list)
{
    return list.is_array() && std::any_of(list.begin(), list.end(), [&](const Json& element) {
        return json_equal(element, value);
    });
}

Json merge_json_values(const Json& base, Json patch)
{
    if (base.is_object() && patch.is_object()) {
        for (const auto& [key, value] : base.get_ref<const Json::object_t&>()) {
            const auto [member, added] = patch.emplace(key, nullptr);
            *member = added ? value : merge_json_values(value, std::move(*member));
        }
    } else if (base.is_array() && patch.is_array()) {
        std::unordered_map<std::string_view, const Json*> by_id;
        for (const Json& element : base) {
            const Json& id = get_json_member(element, "id");
            if (id.is_string()) by_id.try_emplace(id.get_ref<const std::string&>(), &element);
        }
        for (Json& element : patch) {
            const Json& id = get_json_member(element, "id");
            const auto known = id.is_string() ? by_id.find(id.get_ref<const std::string&>()) : by_id.end();
            if (known != by_id.end()) element = merge_json_values(*known->second, std::move(element));
        }
    }
    return patch;
}

Json copy_without(const Json& object, std::initializer_list<std::string_view> keys)
{
    Json copy = Json::object();
    for (const auto& [key, value] : object.get_ref<const Json::object_t&>()) {
        if (std::find(keys.begin(), keys.end(), key) == keys.end()) copy.emplace(key, value);
    }
    return copy;
}

const std::string& require_str_field(const Json& value, std::string_view key)
{
    const std::string& text = get_json_str(value, key);
    if (text.empty()) throw InternalError("参数 " + std::string(key) + " 无效");
    return text;
}

std::uint32_t require_u32_field(const Json& value, std::string_view key)
{
    const auto number = as_unsigned(get_json_member(value, key));
    if (!number || *number > UINT32_MAX) throw InternalError("参数 " + std::string(key) + " 无效");
    return static_cast<std::uint32_t>(*number);
}

Json make_optional_json_string(const std::optional<std::string>& text)
{
    return text ? Json(*text) : Json(nullptr);
}

const std::string* find_json_text(const Json& value, std::initializer_list<const char*> paths)
{
    for (const char* path : paths) {
        const Json::json_pointer pointer(path);
        if (!value.contains(pointer)) continue;
        const Json& member = value.at(pointer);
        if (member.is_string()) return &member.get_ref<const std::string&>();
    }
    return nullptr;
}
