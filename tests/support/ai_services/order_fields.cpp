/*
 * Flattens a request into a list of paths with their values, so that rules can be looked up by
 * path. read_order_fields chooses between a form, whose parts become fields under their own names,
 * and a JSON body, which read_fields walks down until it meets a path with a rule. For JSON it
 * then adds fields that the body does not hold as such: the model named in the URL, and width and
 * height joined. A body of the wrong kind ends in a Fault.
 */
#include "order_fields.h"

#include "base/hash.h"
#include "refusals.h"

namespace {

/// The part of the path that names a model: "/v1beta/models/NAME:generateContent".
std::string model_in_path(const std::string& target)
{
    const std::string name = target.substr(target.rfind('/') + 1);
    return name.substr(0, name.find_first_of(":?"));
}

/// Values whose path has a rule stay whole; a list does only where its elements have none.
void read_fields(const Json& value, const std::string& path, const Json& rules, OrderFields& fields)
{
    // With no rule for "a", {"a": {"b": 1}} becomes the field "a.b"; with one, "a" is a single
    // field holding the object. An empty object or list that is walked into leaves no field.
    if (value.is_object() && !rules.contains(path)) {
        for (const auto& [name, member] : value.items()) {
            read_fields(member, path.empty() ? name : path + "." + name, rules, fields);
        }
    } else if (value.is_array() && (!rules.contains(path) || rules.contains(path + "[]"))) {
        for (const Json& element : value) read_fields(element, path + "[]", rules, fields);
    } else {
        fields.push_back({path, value});
    }
}

OrderFields read_form(const Json& parts)
{
    OrderFields fields;
    for (const Json& part : parts) {
        const bool is_file = part.contains("fileName");
        // A form carries text, so a part that was parsed as JSON is turned back into text.
        Json value = part.contains("json") ? Json(text_of(part["json"])) : get_json_member(part, "text");
        // Files and binary parts get one shape, with "data" in Base64 either way. A binary part
        // without a file name has that shape too, yet is_file stays false.
        if (is_file || part.contains("base64")) {
            value = {{"mimeType", get_json_str(part, "contentType")},
                {"fileName", get_json_str(part, "fileName")},
                {"data",
                    part.contains("base64") ? part["base64"]
                                            : Json(base64_encode(value.get<std::string>()))}};
        }
        fields.push_back({part["name"], std::move(value), is_file});
    }
    return fields;
}

/// Every path that has a rule in some case, so that what it holds is read in one piece.
Json list_rules(const Json& service)
{
    Json all = service["fields"];
    for (const Json& special : get_json_array(service, "cases")) {
        for (const auto& [path, rule] : get_json_object(special, "fields").items()) {
            // A null in a case adds no path and leaves a general rule for the same path in place.
            if (!rule.is_null()) all[path] = rule;
        }
    }
    return all;
}

}

OrderFields read_order_fields(const Json& request, const Json& service)
{
    // An empty "form" means JSON only, "always" means a form only, and any other text allows both.
    const std::string& form = get_json_str(service, "form");
    if (request.contains("parts") && !form.empty()) return read_form(request["parts"]);
    if (form == "always") throw Fault{Fault::value, "", "the body must be a form"};
    if (!get_json_member(request, "json").is_object()) {
        throw Fault{Fault::value, "", "the body must be a JSON object"};
    }
    OrderFields fields;
    read_fields(request["json"], "", list_rules(service), fields);
    // Where the service has a rule for "model", nothing is added, so a missing model stays
    // missing.
    if (!request["json"].contains("model") && !service["fields"].contains("model")) {
        fields.push_back({"model", model_in_path(get_json_str(request, "target"))});
    }
    const Json &width = get_json_member(request["json"], "width"),
               &height = get_json_member(request["json"], "height");
    // Width 1024 and height 768 also give "1024x768" under one path, so that a rule can judge them
    // together. The two single fields stay.
    if (width.is_number() && height.is_number()) {
        fields.push_back({"width x height", text_of(width) + "x" + text_of(height)});
    }
    return fields;
}

std::string text_of(const Json& value)
{
    return value.is_string() ? value.get<std::string>() : json_value_to_string(value);
}
