/*
 * Brings model ids in the older settings up to date with the catalog. The renamed and withdrawn
 * ids are collected once, from the catalog and from the old configurations, before those are
 * replaced. The configurations, the relay profiles and, on request, the default models are then
 * rewritten from that same collection, so they agree on what became of an id. Being withdrawn
 * counts before being renamed throughout. Where several old ids lead to one new id, their records,
 * lists and table entries are merged.
 */
#include "models/legacy/ids.h"

#include <algorithm>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "base/time.h"
#include "models/catalog.h"

namespace {

bool is_preview_model_id(const std::string& id)
{
    return is_json_value_in_list(id, get_json_array(builtin_catalog(), "nanoBananaPreviewIds"));
}

// Takes one step: the result is not looked up as an alias again.
std::string resolve_model_alias(const std::string& id)
{
    const std::string& current = get_json_str(get_json_object(builtin_catalog(), "nanoBananaAliases"), id);
    return current.empty() ? id : current;
}

/// The name under which the catalog lists a Nano Banana model; empty when it lists no such model.
const std::string& find_nano_banana_label(const std::string& id)
{
    for (const Json& version : get_json_array(builtin_catalog(), "imageVersions")) {
        if (get_json_str(version, "family") == "nano-banana"
            && get_json_str(version, "upstreamModelId") == id)
            return get_json_str(version, "label");
    }
    // Static, because the returned reference has to outlive the call.
    static const std::string none;
    return none;
}

bool is_nano_banana(const std::string& id)
{
    return !find_nano_banana_label(id).empty();
}

// Keeps the first occurrence of a value, also within one list. Anything but an array counts as
// empty, so null may stand for a list that does not exist yet.
Json union_json_arrays(const Json& first, const Json& second)
{
    Json joined = Json::array();
    for (const Json* list : {&first, &second}) {
        if (!list->is_array()) continue;
        for (const Json& element : *list) {
            if (!is_json_value_in_list(element, joined)) joined.push_back(element);
        }
    }
    return joined;
}

/// What happened to the ids of the older records; the relay profiles follow it.
struct IdChanges {
    std::unordered_map<std::string, std::string> renamed;
    std::unordered_set<std::string> withdrawn;
};

// The catalog gives the general changes; the configurations add ids of their own that stand for a
// Nano Banana model or for a withdrawn preview.
IdChanges collect_id_changes(const Json& configs)
{
    IdChanges changes;
    for (const auto& [id, current] : get_json_object(builtin_catalog(), "nanoBananaAliases").items())
        changes.renamed[id] = current;
    for (const Json& id : get_json_array(builtin_catalog(), "nanoBananaPreviewIds"))
        changes.withdrawn.insert(id);

    for (const Json& config : configs) {
        const std::string& id = get_json_str(config, "id");
        const std::string& upstream = get_json_str(config, "upstreamModelId");
        // A preview upstream takes a record of any other id with it, but not one whose id the
        // catalog lists as Nano Banana: that one stays and gets a new upstream id in
        // rewrite_configs.
        if (is_preview_model_id(id) || (is_preview_model_id(upstream) && !is_nano_banana(id))) {
            changes.withdrawn.insert(id);
            continue;
        }
        std::string current = resolve_model_alias(id);
        // An id without an alias is judged by its upstream model: a record "my-model" that calls a
        // listed Nano Banana model takes over that model's id.
        if (current == id && is_nano_banana(resolve_model_alias(upstream)))
            current = resolve_model_alias(upstream);
        if (current != id && is_nano_banana(current)) changes.renamed[id] = current;
    }
    return changes;
}

// Joins two records that met under one id. The explicit steps after the general merge keep a null
// or a missing member in the later record from costing the earlier one its endpoint, its upstream
// ids or its switches.
Json merge_records(const Json& earlier, const Json& later)
{
    Json merged = merge_json_values(earlier, later);
    for (const char* key : {"apiKey", "baseUrl", "authMode", "upstreamModelId", "responsesModelId"}) {
        if (get_json_member(later, key).is_null()) merged[key] = get_json_member(earlier, key);
    }
    // One record that is not switched off is enough, and a missing member counts as enabled:
    // missing and false give true.
    merged["enabled"]
        = get_json_member(earlier, "enabled") != false || get_json_member(later, "enabled") != false;
    for (const char* key : {"localEditEnabled", "workbenchEnabled", "canvasEnabled"}) {
        if (get_json_flag(earlier, key) || get_json_flag(later, key)) merged[key] = true;
    }
    // ["1K", "2K"] and ["2K", "4K"] become ["1K", "2K", "4K"]; if neither record has a list, the
    // result is an empty array.
    for (const char* key : {"resolutions", "capabilities"})
        merged[key] = union_json_arrays(get_json_member(earlier, key), get_json_member(later, key));
    merged["updatedAt"] = format_now_rfc3339();
    return merged;
}

Json rewrite_configs(const Json& configs, const IdChanges& changes)
{
    Json rewritten = Json::array();
    // New id → index in `rewritten`, where later records with the same id are merged in.
    std::unordered_map<std::string, std::size_t> places;
    for (const Json& config : configs) {
        if (!config.is_object()) {
            // Elements that are no objects are kept as they are; they take up an index too, which
            // is why places are counted by the size of the result.
            rewritten.push_back(config);
            continue;
        }
        const std::string& old_id = get_json_str(config, "id");
        if (changes.withdrawn.contains(old_id)) continue;
        const auto renamed = changes.renamed.find(old_id);
        const std::string id = renamed == changes.renamed.end() ? old_id : renamed->second;
        const std::string& label = find_nano_banana_label(id);

        Json record = config;
        record["id"] = id;
        if (!label.empty()) record["label"] = label;
        for (const char* key : {"upstreamModelId", "responsesModelId"}) {
            const Json& upstream = get_json_member(config, key);
            if (upstream.is_string()) record[key] = resolve_model_alias(upstream);
        }
        // The record survived because of its own id, so the model of that id replaces the preview
        // as its upstream.
        if (!label.empty() && is_preview_model_id(get_json_str(record, "upstreamModelId")))
            record["upstreamModelId"] = id;

        // The size before push_back is the index that the new record is about to get.
        const auto [place, is_new] = places.try_emplace(id, rewritten.size());
        if (is_new)
            rewritten.push_back(std::move(record));
        else
            rewritten[place->second] = merge_records(rewritten[place->second], record);
    }
    return rewritten;
}

/// One relay profile with its lists and its tables by model id.
class ProfileRewrite {
public:
    ProfileRewrite(const Json& profile, const IdChanges& changes)
        : profile_(profile)
        , changes_(changes)
    {
    }

    /// The members that change, each with its new value.
    Json changed_members() const
    {
        // These members are set even where the profile lacks them: lists then become empty arrays,
        // tables empty objects, and the catalog null.
        Json members = {
            {"modelIds", rewrite_ids("modelIds")},
            {"modelUpstreamIds", rewrite_table("modelUpstreamIds", take_upstream_id)},
            {"modelProtocols", rewrite_table("modelProtocols", take_first)},
            {"modelPriorities", rewrite_table("modelPriorities", take_first)},
            {"modelResolutions", rewrite_table("modelResolutions", join_resolutions)},
            {"modelBindings", rewrite_table("modelBindings", join_bindings)},
            {"modelCatalog", get_json_member(profile_, "modelCatalog")},
        };
        if (profile_.contains("discoveredImageModelIds"))
            members["discoveredImageModelIds"] = rewrite_ids("discoveredImageModelIds");
        // Entries are only filtered here; those that stay keep the id they had.
        if (Json& models = members["modelCatalog"]; models.is_array()) {
            std::erase_if(models.get_ref<Json::array_t&>(),
                [](const Json& model) { return is_preview_model_id(get_json_str(model, "id")); });
        }
        return members;
    }

private:
    /// Adds what an old id had to what its new id has by now, which is null at first.
    using Take = void (*)(Json& current, const Json& old);

    /// Nothing for a withdrawn id, and for one whose every upstream model is withdrawn.
    std::optional<std::string> current_id(const std::string& id) const
    {
        if (changes_.withdrawn.contains(id)) return std::nullopt;
        // Bindings decide where there are any; the table of upstream ids counts just for a model
        // without them. Since the lists and tables all pass through this check, a dropped id
        // leaves them together.
        const Json& bindings = get_json_array(get_json_object(profile_, "modelBindings"), id);
        const bool served = bindings.empty()
            ? !is_preview_model_id(get_json_str(get_json_object(profile_, "modelUpstreamIds"), id))
            : std::ranges::any_of(bindings, [](const Json& binding) {
                  return !is_preview_model_id(get_json_str(binding, "upstreamModelId"));
              });
        if (!served) return std::nullopt;
        const auto renamed = changes_.renamed.find(id);
        return renamed == changes_.renamed.end() ? id : renamed->second;
    }

    // Keeps the order, and lists ids that meet once, at the first place: with a renamed to c, [a,
    // b, c] becomes [c, b].
    Json rewrite_ids(const char* key) const
    {
        Json ids = Json::array();
        std::unordered_set<std::string> listed;
        for (const Json& old : get_json_array(profile_, key)) {
            if (!old.is_string()) continue;
            const auto id = current_id(old);
            if (id && listed.insert(*id).second) ids.push_back(*id);
        }
        return ids;
    }

    // Each old entry is handed to `take` along with what the new id has gathered so far, so `take`
    // alone decides how entries that meet are combined.
    Json rewrite_table(const char* key, Take take) const
    {
        Json table = Json::object();
        for (const auto& [old_id, value] : get_json_object(profile_, key).items()) {
            const auto id = current_id(old_id);
            if (!id) continue;
            Json entry = get_json_member(table, *id);
            take(entry, value);
            // A null result means that nothing usable was found, and the id gets no entry.
            if (!entry.is_null()) table[*id] = std::move(entry);
        }
        return table;
    }

    static void take_first(Json& current, const Json& old)
    {
        if (current.is_null()) current = old;
    }

    // Unlike take_first, the last usable value wins; a preview id or a value that is no text
    // leaves the current one in place.
    static void take_upstream_id(Json& current, const Json& old)
    {
        if (old.is_string() && !is_preview_model_id(old)) current = resolve_model_alias(old);
    }

    static void join_resolutions(Json& current, const Json& old)
    {
        if (old.is_array())
            current = union_json_arrays(current, old);
        else
            take_first(current, old);
    }

    // `current` may still be null here: it is searched like an empty list, and the first push_back
    // makes it an array. If no binding remains it stays null, and rewrite_table leaves the id out.
    static void join_bindings(Json& current, const Json& old)
    {
        if (!old.is_array()) return;
        for (const Json& binding : old) {
            if (!binding.is_object() || is_preview_model_id(get_json_str(binding, "upstreamModelId")))
                continue;
            Json rewritten = binding;
            if (const Json& upstream = get_json_member(binding, "upstreamModelId"); upstream.is_string())
                rewritten["upstreamModelId"] = resolve_model_alias(upstream);

            const Json& id = get_json_member(binding, "id");
            // Bindings without a text as id match nothing and are appended, even if they are
            // alike.
            const auto same = std::ranges::find_if(current,
                [&](const Json& known) { return id.is_string() && get_json_member(known, "id") == id; });
            if (same == current.end())
                current.push_back(std::move(rewritten));
            else
                *same = merge_json_values(*same, rewritten);
        }
    }

    const Json& profile_;
    const IdChanges& changes_;
};

/// Default models follow the change of their id; for one that is gone the program chooses anew.
void rewrite_defaults(Json& settings, const IdChanges& changes)
{
    const auto rewrite = [&](Json& id) {
        if (!id.is_string()) return;
        const std::string& old_id = id.get_ref<const std::string&>();
        // Retirement is tested on the old id, so a retired default is cleared even if a new name
        // for it is known.
        if (changes.withdrawn.contains(old_id) || is_retired_catalog_model_id(old_id))
            id = nullptr;
        else if (const auto renamed = changes.renamed.find(old_id); renamed != changes.renamed.end())
            id = renamed->second;
    };
    // Ends the recursion at plain values; objects and arrays are searched at any depth.
    if (!settings.is_structured()) return;
    for (auto& [key, value] : settings.items()) {
        if (key == "defaultModelId")
            rewrite(value);
        else if (key == "canvasModelDefaults" && value.is_object())
            std::for_each(value.begin(), value.end(), rewrite);
        else
            rewrite_defaults(value, changes);
    }
}

}

void rewrite_legacy_model_ids(Json& document, bool with_defaults)
{
    // Has to come before the next line, which replaces the records whose old ids are read here.
    const IdChanges changes = collect_id_changes(get_json_array(document, "modelConfigs"));
    document["modelConfigs"] = rewrite_configs(get_json_array(document, "modelConfigs"), changes);

    if (with_defaults) rewrite_defaults(document["globalProviderSettings"], changes);

    // Members that are missing on the way are stored as null.
    Json& settings = document["globalProviderSettings"];
    // Indexing any other type by name would throw, so an unexpected shape is left alone. Null
    // turns into an object: without settings the document ends up with a relay pool whose
    // `profiles` is null.
    if (!settings.is_object() && !settings.is_null()) return;
    Json& pool = settings["relayPool"];
    if (!pool.is_object() && !pool.is_null()) return;
    Json& profiles = pool["profiles"];
    if (!profiles.is_array()) return;
    for (Json& profile : profiles) {
        // The new members are complete before update touches the profile that they are read from.
        if (profile.is_object()) profile.update(ProfileRewrite(profile, changes).changed_members());
    }
}
