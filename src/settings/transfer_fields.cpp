/*
 * Copies records member by member through fixed lists of names, so a member that is not listed is
 * left out by default. Connections, models and routes each have a list, and nested objects are
 * narrowed by lists of their own. The functions change nothing in their arguments and build new
 * values. They check hardly any types: apart from dropping unusable routes, they leave validation
 * to their callers.
 */
#include "settings/transfer_fields.h"

#include <span>

namespace {

constexpr const char* connection_fields[] = {"id", "name", "baseUrl", "apiKey", "authMode", "authHeaderName",
    "authHeaderPrefix", "enabled", "maxImageBytes"};

constexpr const char* model_fields[]
    = {"id", "kind", "series", "label", "description", "protocol", "upstreamModelId", "resolutions",
        "enabled", "builtin", "localEditEnabled", "maxReferenceImages", "extra"};

constexpr const char* extra_fields[] = {"upstreamPath", "responsesModelId", "canvasEnabled", "serviceKind",
    "defaultServiceModel", "originalModelId", "videoFamily", "videoMaxReferenceImages", "videoV1Multipart",
    "videoV1FrameFieldMode", "videoV1VideoReferenceField", "videoV1ExtraFormFields"};

constexpr const char* form_fields[] = {"key", "value", "enabled"};

constexpr const char* route_fields[]
    = {"connectionId", "upstreamModelId", "protocol", "resolutions", "imagePricesYuan"};

// A listed key that is missing stays missing instead of becoming null. A value that is no object
// contains no keys and gives an empty object.
Json pick_object_fields(const Json& value, std::span<const char* const> keys)
{
    Json picked = Json::object();
    for (const char* key : keys) {
        if (value.contains(key)) picked[key] = value[key];
    }
    return picked;
}

}

Json pick_connection_fields(const Json& connection)
{
    Json picked = pick_object_fields(connection, connection_fields);
    // emplace does not overwrite, so a limit that was given stays and only a missing one becomes
    // null.
    picked.emplace("maxImageBytes", nullptr);
    return picked;
}

Json pick_model_fields(const Json& model)
{
    Json picked = pick_object_fields(model, model_fields);
    const Json& extra = get_json_member(model, "extra");
    // The list above has copied "extra" whole, so an object is narrowed here in a second step.
    if (extra.is_object()) picked["extra"] = pick_model_extra_fields(extra);
    return picked;
}

Json pick_model_extra_fields(const Json& extra)
{
    Json picked = pick_object_fields(extra, extra_fields);
    // Tested before the access below, because operator[] would add a null member where there is
    // none.
    if (get_json_member(picked, "videoV1ExtraFormFields").is_array()) {
        for (Json& field : picked["videoV1ExtraFormFields"]) field = pick_object_fields(field, form_fields);
    }
    return picked;
}

Json pick_routes(const Json& routes)
{
    Json picked = Json::array();
    for (const Json& route : routes) {
        if (get_trimmed_str(route, "connectionId").empty()) continue;
        Json fields = pick_object_fields(route, route_fields);
        // erase_if needs the underlying map, not the Json around it.
        std::erase_if(
            fields.get_ref<Json::object_t&>(), [](const auto& field) { return field.second.is_null(); });
        picked.push_back(std::move(fields));
    }
    return picked;
}
