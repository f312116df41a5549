/*
 * Carries the speech, transcription and chat settings of the older canvas into a `LegacyDraft`,
 * one entry of `services` after the other. For each of them `ServiceImport` gathers candidate ids,
 * skips those that the draft already holds for this service, and adds the rest with their routes.
 * Routes are found through `connection_of_profile`, so the draft must know its connections before
 * this code runs. Where chat has no settings of its own, the prompt assistant is added first, and
 * the import that follows recognises it as known.
 */
#include "models/legacy/services.h"

#include <algorithm>
#include <string>
#include <vector>

#include "base/text.h"
#include "base/url.h"
#include "models/catalog.h"
#include "models/names.h"
#include "models/records.h"
#include "models/settings.h"

namespace {

struct Service {
    std::string_view key; // in `canvasServices`, in the catalog's presets and as `serviceKind`
    // Not unique: speech and transcription are both "audio", so models are told apart by `key`.
    std::string_view kind;
    std::string_view protocol;
};

// The order shows in the result: if speech has taken an id and transcription wants it too, the
// latter gets the prefix "transcription:".
constexpr Service services[] = {
    {"speech", "audio", "minimax-t2a"},
    {"transcription", "audio", "openai-audio-transcriptions"},
    {"chat", "chat", "openai-responses"},
};

/// The elements that are texts and not empty.
std::vector<std::string> texts_of(const Json& list, bool trimmed)
{
    std::vector<std::string> texts;
    for (const Json& element : list) {
        // Without trimming, an element that is not a text becomes an empty one and is dropped
        // below. Duplicates stay in the list.
        std::string text = trimmed ? get_trimmed_str(element)
            : element.is_string()  ? std::string(element)
                                   : "";
        if (!text.empty()) texts.push_back(std::move(text));
    }
    return texts;
}

/// A model may share its id with one of another kind; it then gets one of its own and remembers the old.
void add_service_model(LegacyDraft& draft, const Service& service, const std::string& id,
    const std::string& label, bool enabled, bool is_default, Json routes)
{
    Json extra = {{"serviceKind", service.key}};
    if (is_default) extra["defaultServiceModel"] = true;
    std::string model_id = id;
    if (find_by_id(draft.models, id)) {
        // If "a" is taken, the chat model becomes "chat:a" with `originalModelId` "a". `is_known`
        // relies on that member to find it again.
        model_id = std::string(service.key) + ':' + id;
        extra["originalModelId"] = id;
    }
    // The series, the catalog lookup and `upstreamModelId` below use the plain `id`, since the
    // prefix means nothing outside the draft.
    const bool is_chat = service.kind == "chat";
    draft.add_model(
        {
            {"id", model_id},
            {"kind", service.kind},
            {"series", is_chat ? detect_chat_series(id) : "minimax-speech"},
            {"label", label},
            {"enabled", enabled},
            {"builtin", builtin_model_identities().contains(id, service.kind, id)},
            {"protocol", service.protocol},
            {"upstreamModelId", id},
            {"resolutions", Json::array()},
            {"description", ""},
            {"extra", extra},
        },
        std::move(routes));
}

/// Before there were chat settings among the services, the assistant had an endpoint of its own.
void add_prompt_assistant(LegacyDraft& draft, const Service& chat, const Json& assistant)
{
    const auto text = [&](const char* key) { return get_trimmed_str(assistant, key); };
    const std::string id = text("modelId");
    const LegacyEndpoint endpoint = {std::string(trim_end(text("baseUrl"), '/')), text("apiKey"), "bearer"};
    // All conditions must hold before anything is added; a connection is made only for an
    // assistant that also gets a model.
    if (!get_json_flag(assistant, "enabled") || id.empty() || endpoint.api_key.empty()
        || !is_plain_http_url(endpoint.base_url))
        return;
    const std::string connection = draft.connect(
        endpoint, "legacy_chat_" + make_short_hash_id({endpoint.base_url, endpoint.api_key}, 12), "对话 API");
    add_service_model(draft, chat, id, id, true, true, Json::array({{{"connectionId", connection}}}));
}

class ServiceImport {
public:
    ServiceImport(LegacyDraft& draft, const Service& service, const Json& settings)
        : draft_(draft)
        , service_(service)
        , settings_(settings)
        , presets_(get_json_array(get_json_object(builtin_catalog(), "servicePresets"), service.key))
    {
        // Leaving early keeps `enabled_` empty. The candidates of a disabled service are still
        // imported, but as disabled models, except for transcription, where `run` then skips them
        // all.
        if (!get_json_flag(settings, "enabled")) return;
        const Json& ids = member("modelIds");
        // An array in `modelIds` counts even when it is empty; the single `modelId` is read only
        // if there is no array.
        enabled_ = texts_of(ids.is_array() ? ids : Json::array({member("modelId")}), false);
    }

    void run()
    {
        for (const std::string& id : candidates()) {
            const bool enabled = std::ranges::count(enabled_, id);
            // Presets of the transcription service are left out unless enabled, while the other
            // services also add theirs as disabled models.
            if ((service_.key == "transcription" && !enabled) || is_known(id)) continue;
            add_service_model(draft_, service_, id, label(id), enabled,
                id == get_json_str(settings_, "modelId"), routes(id));
        }
    }

private:
    const Json& member(std::string_view key) const { return get_json_member(settings_, key); }

    std::vector<std::string> candidates() const
    {
        // First mention wins and sets the order in the draft: catalog presets, then enabled
        // models, then ids that only have an entry in `modelApiIds`.
        std::vector<std::string> ids;
        const auto add = [&](const std::string& id) {
            if (!id.empty() && !std::ranges::count(ids, id)) ids.push_back(id);
        };
        for (const Json& preset : presets_) add(get_json_str(preset, "id"));
        for (const std::string& id : enabled_) add(id);
        for (const auto& entry : get_json_object(settings_, "modelApiIds").items()) add(entry.key());
        return ids;
    }

    bool is_known(const std::string& id) const
    {
        // Looks only at models of this service. One of another service with the same id does not
        // count, and `add_service_model` resolves that clash with a prefix.
        return std::ranges::any_of(draft_.models, [&](const Json& model) {
            const Json& extra = get_json_member(model, "extra");
            return get_json_str(extra, "serviceKind") == service_.key
                && (get_json_str(model, "id") == id || get_json_str(extra, "originalModelId") == id);
        });
    }

    std::string label(const std::string& id) const
    {
        const Json* const preset = find_by_id(presets_, id);
        return preset ? get_json_str(*preset, "label") : id;
    }

    /// A chat model that the older settings never mention has no routes, whatever they name for all.
    bool is_mentioned(const std::string& id) const
    {
        return id == get_json_str(settings_, "modelId")
            || is_json_value_in_list(id, get_json_array(settings_, "modelIds"))
            || !get_json_member(member("modelApiIds"), id).is_null()
            || !get_json_member(member("modelApiUpstreamModels"), id).is_null();
    }

    Json routes(const std::string& id) const
    {
        Json routes = Json::array();
        if (service_.kind == "chat" && !is_mentioned(id)) return routes;

        // The model's own list replaces the common `apiIds` as soon as it is an array. If no
        // usable text comes out of the chosen list, as with `[]`, the single `apiId` is the last
        // resort.
        const Json& own = get_json_member(member("modelApiIds"), id);
        std::vector<std::string> profiles
            = texts_of(own.is_array() ? own : get_json_array(settings_, "apiIds"), true);
        if (profiles.empty()) profiles = texts_of(Json::array({member("apiId")}), true);

        const Json& upstream_models = get_json_member(member("modelApiUpstreamModels"), id);
        std::vector<std::string> used;
        for (const std::string& profile : profiles) {
            // Ids of profiles without a connection are passed over. Several profiles can lead to
            // one connection; only the first of them makes a route, and its upstream name is the
            // one used.
            const auto connection = draft_.connection_of_profile.find(profile);
            if (connection == draft_.connection_of_profile.end()
                || std::ranges::count(used, connection->second))
                continue;
            used.push_back(connection->second);
            Json route = {{"connectionId", connection->second}};
            const std::string upstream = get_trimmed_str(upstream_models, profile);
            // The member is left out rather than stored empty when the settings name no other
            // upstream model for this profile.
            if (!upstream.empty()) route["upstreamModelId"] = upstream;
            routes.push_back(std::move(route));
        }
        return routes;
    }

    // These references own nothing: draft, service and settings must outlive the object, which is
    // why it is created and run within one statement.
    LegacyDraft& draft_;
    const Service& service_;
    const Json& settings_;
    const Json& presets_;
    std::vector<std::string> enabled_;
};

}

void add_legacy_services(LegacyDraft& draft, const Json& provider_settings)
{
    const Json& settings = get_json_object(provider_settings, "canvasServices");
    for (const Service& service : services) {
        const Json& own = get_json_member(settings, service.key);
        // Only a missing or null entry calls for the assistant; chat settings that exist but are
        // disabled do not. The import below runs in either case and adds the presets.
        if (service.kind == "chat" && own.is_null())
            add_prompt_assistant(draft, service, get_json_member(provider_settings, "promptAssistant"));
        ServiceImport(draft, service, own).run();
    }
}
