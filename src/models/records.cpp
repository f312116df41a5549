/*
 * Turns older configurations, catalog rows and service presets into model records of one shape,
 * and builds the built-in model list from them. Lists grow through `push_unique_model`, which asks
 * a `ModelIdentities` and enters each accepted model there, so the first of two equal models
 * stays. The built-in list takes image versions, then video rows, then speech and chat presets;
 * that order decides which double wins. The list and its identities are made on first use and then
 * shared as constants.
 */
#include "models/records.h"

#include <algorithm>
#include <array>

#include "base/text.h"
#include "models/catalog.h"
#include "models/names.h"

namespace {

/// The members of an older configuration that go into `extra` of its model.
constexpr std::array<const char*, 9> extra_members{"upstreamPath", "responsesModelId", "canvasEnabled",
    "videoFamily", "videoMaxReferenceImages", "videoV1Multipart", "videoV1FrameFieldMode",
    "videoV1VideoReferenceField", "videoV1ExtraFormFields"};

std::string protocol_of(const Json& config)
{
    return get_trimmed_str(config, "protocol", get_trimmed_str(config, "providerProtocol"));
}

std::string upstream_key(std::string_view kind, std::string_view upstream_model_id)
{
    // The line break keeps kind and id apart in one key. Only the id is lowered, so "Flux-2" and
    // "flux-2" agree within a kind but never across kinds.
    return std::string(kind) + '\n' + ascii_lower(upstream_model_id);
}

Json collect_extra(const Json& config)
{
    Json extra = Json::object();
    for (const char* key : extra_members) {
        const Json& value = get_json_member(config, key);
        // Null and empty lists are left out, so `extra` holds only members that say something.
        if (value.is_null() || (value.is_array() && value.empty())) continue;
        // False is dropped for this member alone; for others, such as `canvasEnabled`, an explicit
        // false is kept.
        if (value == false && key == std::string_view("videoV1Multipart")) continue;
        extra[key] = value;
    }
    return extra;
}

/// The first seed model with that upstream id, if there is one.
const Json* find_image_seed(std::string_view upstream_model_id)
{
    for (const Json& seed : get_json_array(builtin_catalog(), "seedModels")) {
        if (get_json_str(seed, "mediaKind") != "image" || is_excluded_catalog_model(seed)) continue;
        // A seed without an upstream id is known by its own id. The returned pointer refers to the
        // catalog's entry, not to a copy.
        if (equal_ignoring_ascii_case(
                get_trimmed_str(seed, "upstreamModelId", get_json_str(seed, "id")), upstream_model_id)) {
            return &seed;
        }
    }
    return nullptr;
}

Json build_image_version_record(const Json& version)
{
    const std::string& upstream = get_json_str(version, "upstreamModelId");
    // A matching seed supplies the details, such as protocol and `extra`; the version still
    // decides the label. Without a seed the record is put together from the version alone, with
    // the upstream id as its id.
    if (const Json* seed = find_image_seed(upstream)) {
        Json record = build_model_record(*seed, true);
        record["enabled"] = false;
        record["label"] = version["label"];
        return record;
    }
    const Json& resolutions = get_json_array(version, "resolutions");
    return {
        {"id", upstream},
        {"kind", "image"},
        {"series", version["family"]},
        {"label", version["label"]},
        {"enabled", false},
        {"builtin", true},
        {"protocol", version["templateId"]},
        {"upstreamModelId", upstream},
        {"resolutions", resolutions.empty() ? Json{"1K", "2K", "4K"} : resolutions},
        {"description", get_json_str(version, "description")},
        {"extra", Json::object()},
    };
}

// The id of the preset serves as upstream id too, and `serviceKind` in `extra` keeps which service
// it came from.
Json build_service_record(const Json& preset, std::string_view service)
{
    const bool speech = service == "speech";
    const std::string& id = get_json_str(preset, "id");
    return {
        {"id", id},
        {"kind", speech ? "audio" : "chat"},
        {"series", speech ? "minimax-speech" : detect_chat_series(id)},
        {"label", preset["label"]},
        {"enabled", false},
        {"builtin", true},
        {"protocol", speech ? "minimax-t2a" : "openai-responses"},
        {"upstreamModelId", id},
        {"resolutions", Json::array()},
        {"description", ""},
        {"extra", {{"serviceKind", service}}},
    };
}

Json make_builtin_models()
{
    const Json& catalog = builtin_catalog();
    Json models = Json::array();
    ModelIdentities known;
    for (const Json& version : catalog["imageVersions"]) {
        if (is_hidden_image_version_id(get_json_str(version, "upstreamModelId"))) continue;
        push_unique_model(models, known, build_image_version_record(version));
    }
    for (const Json& row : catalog["videoModels"]) {
        Json record = build_model_record(row, true);
        // `build_model_record` enables a row unless it says false, so the built-in list has to
        // switch it off afterwards.
        record["enabled"] = false;
        push_unique_model(models, known, std::move(record));
    }
    for (const char* service : {"speech", "chat"}) {
        for (const Json& preset : catalog["servicePresets"][service]) {
            push_unique_model(models, known, build_service_record(preset, service));
        }
    }
    return models;
}

}

ModelIdentities::ModelIdentities(const Json& models)
{
    for (const Json& model : models) add(model);
}

bool ModelIdentities::contains(
    std::string_view id, std::string_view kind, std::string_view upstream_model_id) const
{
    // Either match is enough. An empty upstream id is not compared, because `add` stores it as
    // well and all models of a kind without one would otherwise count as the same.
    return ids_.contains(ascii_lower(id))
        || (!upstream_model_id.empty() && upstream_ids_.contains(upstream_key(kind, upstream_model_id)));
}

bool ModelIdentities::contains(const Json& model) const
{
    return contains(
        get_json_str(model, "id"), get_json_str(model, "kind"), get_json_str(model, "upstreamModelId"));
}

void ModelIdentities::add(const Json& model)
{
    ids_.insert(ascii_lower(get_json_str(model, "id")));
    upstream_ids_.insert(upstream_key(get_json_str(model, "kind"), get_json_str(model, "upstreamModelId")));
}

// A `mediaKind` other than "video" makes an image model. Gaps are filled by kind: a video without
// protocol and resolutions gets the chat completions stream and "默认", an image gets the
// generations protocol and 1K, 2K and 4K.
Json build_model_record(const Json& config, bool builtin)
{
    const bool video = get_json_str(config, "mediaKind") == "video";
    const std::string id = get_trimmed_str(config, "id");
    std::string protocol = protocol_of(config);
    if (protocol.empty()) {
        protocol = video ? "openai-chat-completions-video-stream" : "openai-v1-images-generations";
    }
    std::string_view series = video ? detect_video_family(config) : detect_image_series(config);
    // Only the video branch can leave the series empty here; `detect_image_series` ends with
    // "other".
    if (series.empty()) series = "video-other";
    Json resolutions = get_json_array(config, "resolutions");
    if (resolutions.empty()) resolutions = video ? Json::array({"默认"}) : Json::array({"1K", "2K", "4K"});

    // Label and upstream id fall back to the id. Only an explicit false disables the model, so a
    // configuration without `enabled` becomes an enabled one.
    Json record = {
        {"id", id},
        {"kind", video ? "video" : "image"},
        {"series", series},
        {"label", get_trimmed_str(config, "label", id)},
        {"enabled", get_json_member(config, "enabled") != false},
        {"builtin", builtin},
        {"protocol", protocol},
        {"upstreamModelId", get_trimmed_str(config, "upstreamModelId", id)},
        {"resolutions", std::move(resolutions)},
        {"description", get_json_str(config, "description")},
        {"extra", collect_extra(config)},
    };
    // These two members are optional: they are set only from a usable value, and no default is
    // written, so readers can tell that nothing was chosen.
    if (const Json& flag = get_json_member(config, "localEditEnabled"); flag.is_boolean()) {
        record["localEditEnabled"] = flag;
    }
    if (const auto count = as_signed(get_json_member(config, "maxReferenceImages"))) {
        record["maxReferenceImages"] = *count;
    }
    return record;
}

bool is_excluded_catalog_model(const Json& config)
{
    const std::string& id = get_json_str(config, "id");
    // The hidden check uses the upstream id, or the id where there is none; the check for
    // withdrawn models uses the id alone.
    return is_hidden_image_version_id(get_trimmed_str(config, "upstreamModelId", id))
        || is_retired_catalog_model_id(id);
}

bool push_unique_model(Json& models, ModelIdentities& known, Json record)
{
    if (known.contains(record)) return false;
    // Must come before the move below, which leaves `record` without its content. `known` has to
    // describe the same list as `models`, or doubles slip in.
    known.add(record);
    models.push_back(std::move(record));
    return true;
}

const Json& build_builtin_model_list()
{
    static const Json models = make_builtin_models();
    return models;
}

const ModelIdentities& builtin_model_identities()
{
    // The first call also builds the model list if nobody has asked for it yet.
    static const ModelIdentities identities(build_builtin_model_list());
    return identities;
}
