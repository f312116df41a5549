#include "rules.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include <fnmatch.h>

#include "base/number.h"
#include "base/text.h"
#include "order_fields.h"
#include "picture_rules.h"
#include "pictures.h"
#include "refusals.h"

namespace {

bool is_like(const std::string& text, const Json& patterns)
{
    if (patterns.is_array()) {
        return std::ranges::any_of(patterns, [&](const Json& pattern) { return is_like(text, pattern); });
    }
    return ::fnmatch(patterns.get_ref<const std::string&>().c_str(), text.c_str(), 0) == 0;
}

const Json& find_service(const Json& request)
{
    static const Json services = [] {
        Json all = parse_json(read_own_file("rules.json"));
        for (Json& service : all) {
            const auto base = std::ranges::find_if(
                all, [&](const Json& other) { return other["order"] == get_json_member(service, "like"); });
            if (base == all.end()) continue;
            Json cases = get_json_array(*base, "cases");
            for (const Json& own : get_json_array(service, "cases")) cases.push_back(own);
            Json merged = *base;
            merged.merge_patch(service);
            merged["cases"] = std::move(cases);
            service = std::move(merged);
        }
        return all;
    }();
    static const Json none;
    const std::string& target = get_json_str(request, "target");
    const std::string order = get_json_str(request, "method") + " " + target.substr(0, target.find('?'));
    const auto found = std::ranges::find_if(
        services, [&](const Json& service) { return is_like(order, service["order"]); });
    return found == services.end() ? none : *found;
}

/// Whether there is a field of that path whose text fits one of the patterns; without patterns, whether there
/// is none.
bool has_value(const OrderFields& fields, const std::string& path, const Json& patterns)
{
    const auto fits = [&](const OrderField& field) {
        return field.path == path && (patterns == "*" || is_like(text_of(field.value), patterns));
    };
    if (!patterns.is_null()) return std::ranges::any_of(fields, fits);
    return std::ranges::find(fields, path, &OrderField::path) == fields.end();
}

void check_size(const OrderField& field, const Json& rule)
{
    const std::string text = text_of(field.value);
    if (is_json_value_in_list(text, get_json_array(rule, "names"))) return;
    const std::string between = rule.value("between", "x");
    ImageSize size;
    int end = 0;
    const std::string format = "%u" + between + "%u%n";
    if (std::sscanf(text.c_str(), format.c_str(), &size.width, &size.height, &end) != 2
        || std::size_t(end) != text.size()) {
        throw Fault{Fault::value, field.path, "'" + text + "' is no size"};
    }
    const std::uint32_t multiple = rule.value("multiple", 1u);
    if (size.width % multiple != 0 || size.height % multiple != 0) {
        throw Fault{Fault::value, field.path, "'" + text + "' is no multiple of " + std::to_string(multiple)};
    }
    if (std::max(size.width, size.height) > rule.value("longest", UINT32_MAX)) {
        throw Fault{Fault::value, field.path, "'" + text + "' has too long a side"};
    }
    check_proportions(field, size, rule);
}

/// By its name and its size, as nothing here can read it.
void check_sound(const OrderField& field, const Json& rule)
{
    const std::string& name = get_json_str(field.value, "fileName");
    if (!is_json_value_in_list(name.substr(name.rfind('.') + 1), rule["sound"]))
        throw Fault{Fault::value, field.path, "Invalid file format"};
    if (get_json_str(field.value, "data").size() / 4 * 3 > rule["bytes"])
        throw Fault{Fault::too_large, field.path, "Maximum content size limit exceeded"};
}

void check_number(const OrderField& field, const Json& rule, bool is_form)
{
    const auto number = is_form && field.value.is_string()
        ? parse_decimal(field.value.get_ref<const std::string&>())
        : field.value.is_number() ? std::optional(field.value.get<double>())
                                  : std::nullopt;
    if (!number) throw Fault{Fault::value, field.path, "a number belongs here"};
    if (*number < rule.value("from", -HUGE_VAL) || *number > rule.value("to", HUGE_VAL)) {
        throw Fault{Fault::value, field.path, "the number is out of range"};
    }
    const double multiple = rule.value("multiple", 0.0);
    if (multiple > 0 && std::fmod(*number, multiple) != 0) {
        throw Fault{
            Fault::multiple, field.path, "Input should be a multiple of " + std::to_string(int(multiple))};
    }
}

void check_field(
    const OrderField& field, const Json& rule, const OrderFields& fields, const Json& rules, bool is_form)
{
    const auto demand = [&](bool holds, const char* message) {
        if (!holds) throw Fault{Fault::value, field.path, message};
    };
    if (rule == "any") return;
    if (rule == "flag") return demand(field.value.is_boolean() || is_form, "true or false belongs here");
    if (rule.is_array()) {
        return demand(is_json_value_in_list(field.value, rule),
            ("'" + text_of(field.value) + "' is none of " + rule.dump()).c_str());
    }
    if (rule.contains("picture")) return check_picture(field, rule, fields, rules);
    if (rule.contains("sound")) return check_sound(field, rule);
    if (rule.contains("contains")) {
        return demand(ascii_lower(text_of(field.value)).find(rule["contains"]) != std::string::npos,
            ("the text must contain the word " + rule["contains"].dump()).c_str());
    }
    if (rule.contains("from")) return check_number(field, rule, is_form);

    demand(field.value.is_string(), "a text belongs here");
    const std::string& text = field.value.get_ref<const std::string&>();
    if (rule == "text") return;
    if (rule.contains("of")) demand(is_json_value_in_list(text, rule["of"]), "this value is not known");
    if (rule.contains("like")) demand(is_like(text, rule["like"]), "this model is not served here");
    if (rule.contains("characters"))
        demand(count_code_points(text) <= rule["characters"], "the text is too long");
    if (rule.contains("names") || rule.contains("pixels") || rule.contains("sides")
        || rule.contains("between"))
        check_size(field, rule);
}

void check_key(const Json& headers, const Json& key)
{
    constexpr const char* places[] = {"authorization", "x-goog-api-key", "x-api-key", "api-key", "x-key"};
    const auto is_there = [&](const char* header) { return headers.contains(header); };
    const std::string host = get_json_str(headers, "host");
    if (key.contains("at") && host.substr(0, host.find(':')) != get_json_str(key, "at")) {
        if (std::ranges::none_of(places, is_there)) throw Fault{Fault::key, "", "no API key"};
        return;
    }
    const std::string& value = get_json_str(headers, key["header"].get<std::string>());
    const std::string prefix = key.value("prefix", "");
    if (value.size() <= prefix.size() || !value.starts_with(prefix)) {
        throw Fault{Fault::key, "", "the API key is missing or invalid"};
    }
    if (key.contains("at") && is_there("authorization")) {
        throw Fault{Fault::two_keys, "", "Multiple authentication credentials received"};
    }
}

void check(const Json& request, const Json& service)
{
    const Json& headers = request["headers"];
    check_key(headers, service["key"]);
    for (const auto& [name, value] : get_json_object(service, "headers").items()) {
        if (get_json_member(headers, name) == value) continue;
        throw Fault{Fault::call, name,
            value.is_null() ? "current user api does not support asynchronous calls"
                            : "current user api does not support synchronous calls"};
    }
    const auto length = parse_u64(get_json_str(headers, "content-length"));
    if (length.value_or(0) > service.value("bytes", UINT64_MAX)) {
        throw Fault{Fault::too_large, "", "Request payload size exceeds the limit"};
    }

    if (!service.contains("fields")) return;
    const OrderFields fields = read_order_fields(request, service);
    Json rules = service["fields"], needed = get_json_array(service, "needed");
    for (const Json& special : get_json_array(service, "cases")) {
        const Json& when = special["when"];
        const bool holds = std::ranges::all_of(
            when.items(), [&](const auto& item) { return has_value(fields, item.key(), item.value()); });
        if (!holds) continue;
        rules.merge_patch(get_json_object(special, "fields"));
        for (const Json& path : get_json_array(special, "needed")) needed.push_back(path);
    }
    for (const Json& path : needed) {
        if (!has_value(fields, path, "*")) throw Fault{Fault::missing, path, "Missing required parameter"};
    }
    std::map<std::string, std::size_t> counts;
    for (const OrderField& field : fields) {
        if (field.path == "model" && !rules.contains("model")) continue;
        if (!rules.contains(field.path)) {
            if (get_json_flag(service, "ignoresOthers")) continue;
            throw Fault{Fault::unknown, field.path, "Unknown parameter"};
        }
        const Json& rule = rules[field.path];
        if (++counts[field.path] > (rule.is_object() ? rule.value("most", SIZE_MAX) : SIZE_MAX)) {
            throw Fault{Fault::value, field.path, "more than " + rule["most"].dump() + " are not supported"};
        }
        check_field(field, rule, fields, rules, request.contains("parts"));
    }
}

}

std::optional<http::Response> refuse(const Json& request)
{
    const Json& service = find_service(request);
    if (service.is_null()) return std::nullopt;
    try {
        check(request, service);
        return std::nullopt;
    } catch (const Fault& fault) {
        return make_refusal(get_json_str(service, "refusals"), fault);
    }
}

bool has_rules(const Json& request)
{
    return !find_service(request).is_null();
}
