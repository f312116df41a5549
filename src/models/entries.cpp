#include "models/entries.h"

#include <algorithm>
#include <array>
#include <regex>

#include "base/text.h"
#include "models/catalog.h"
#include "models/names.h"
#include "models/prices.h"
#include "models/series.h"

namespace {

/// What an entry takes over from its record as it is.
constexpr std::array copied_members{"upstreamModelId", "responsesModelId", "upstreamPath", "workbenchEnabled",
    "canvasEnabled", "maxReferenceImageBytes", "maxReferenceImages", "videoFamily", "videoMaxReferenceImages",
    "videoV1Multipart", "videoV1FrameFieldMode", "videoV1VideoReferenceField", "videoV1ExtraFormFields",
    "pricePerImageYuanMin", "pricePerVideoYuanMin"};

/// "gpt-image-2", "GPT Image 2.5", "relay/image-2-mini": these models can change a part of a picture.
bool names_gpt_image_2(const std::string& name)
{
    static const std::regex pattern(R"((^|[^a-z0-9])(gpt[-_ ]?)?image[-_ ]?2(\.5)?($|[^.a-z0-9]))");
    return std::regex_search(ascii_lower(name), pattern);
}

bool offers_local_edits(const Json& record)
{
    const Json& flag = get_json_member(record, "localEditEnabled");
    if (flag.is_boolean()) return flag.get<bool>();
    return std::ranges::any_of(std::array{"id", "label", "upstreamModelId"},
        [&](const char* key) { return names_gpt_image_2(get_json_str(record, key)); });
}

/// Leaves only what the route offers as well.
void narrow_resolutions(Json& resolutions, const Json& offered)
{
    if (!resolutions.is_array()) return;
    std::erase_if(resolutions.get_ref<Json::array_t&>(),
        [&](const Json& resolution) { return !is_json_value_in_list(resolution, offered); });
}

std::string detect_series(const Json& model, const Json& view)
{
    std::string series = get_trimmed_str(model, "series");
    if (!series.empty()) return series;
    if (get_json_str(model, "kind") == "image") return std::string(detect_image_series(view));
    series = detect_video_family(view);
    return series.empty() ? "video-other" : series;
}

}

Json build_catalog_entry(const Json& record)
{
    const std::string& id = get_json_str(record, "id");
    const std::string media_kind = get_json_str(record, "mediaKind") == "video" ? "video" : "image";
    const Json& resolutions = get_json_member(record, "resolutions");
    const Json& capabilities = get_json_member(record, "capabilities");
    Json entry = {
        {"id", id},
        {"providerId", get_trimmed_str(record, "providerId", "relay")},
        {"label", get_trimmed_str(record, "label", id)},
        {"description", get_json_str(record, "description")},
        {"resolutions", resolutions.is_array() ? resolutions : Json::array({"1K"})},
        {"defaultResolution", "1K"},
        {"providerProtocol",
            get_trimmed_str(
                record, "protocol", get_trimmed_str(record, "providerProtocol", "google-v1beta-image"))},
        {"mediaKind", media_kind},
        {"capabilities", capabilities.is_array() ? capabilities : Json::array({media_kind})},
        {"localEditEnabled", offers_local_edits(record)},
        {"imagePricesYuan", get_json_object(record, "imagePricesYuan")},
    };
    if (!resolutions.empty() && resolutions.is_array() && resolutions[0].is_string()) {
        entry["defaultResolution"] = resolutions[0];
    }
    for (const char* key : copied_members) {
        const Json& value = get_json_member(record, key);
        if (!value.is_null()) entry[key] = value;
    }
    return entry;
}

std::optional<Json> build_effective_model_entry(const EffectiveSettings& settings, const Json& model)
{
    const std::string& kind = get_json_str(model, "kind");
    if (!get_json_flag(model, "enabled") || (kind != "image" && kind != "video")) return std::nullopt;
    auto resolved = resolve_model_route(settings, get_json_str(model, "id"));
    if (!resolved || resolved->routes.empty()) return std::nullopt;

    Json& view = resolved->view;
    const ResolvedModelRoute& route = resolved->routes.front();
    const std::string series = detect_series(model, view);
    view["protocol"] = view["providerProtocol"] = route.protocol;
    view["upstreamModelId"] = route.upstream_model_id;

    Json prices = Json::object();
    if (kind == "image") {
        if (route.resolutions.is_array() && !route.resolutions.empty()) {
            narrow_resolutions(view["resolutions"], route.resolutions);
            if (get_json_array(view, "resolutions").empty()) return std::nullopt;
        }
        for (const Json& resolution : get_json_array(view, "resolutions")) {
            if (!resolution.is_string()) continue;
            const auto& key = resolution.get_ref<const std::string&>();
            Json price = lookup_image_price(view, route.image_prices_yuan, key);
            if (!price.is_null()) prices[key] = std::move(price);
        }
    }
    view["imagePricesYuan"] = std::move(prices);

    Json entry = build_catalog_entry(view);
    entry["series"] = series;
    const Json& row = find_model_series(series);
    for (const char* key : {"canvasFeatured", "taskTags"}) {
        const Json& value = get_json_member(row, key);
        if (!value.is_null()) entry[key] = value;
    }
    return entry;
}

Json list_effective_models(const EffectiveSettings& settings)
{
    Json entries = Json::array();
    for (const Json& model : settings.models()) {
        if (auto entry = build_effective_model_entry(settings, model)) entries.push_back(std::move(*entry));
    }
    return entries;
}

void sort_listed_first(Json& objects, const Json& listed)
{
    std::ranges::stable_partition(objects.get_ref<Json::array_t&>(),
        [&](const Json& object) { return is_json_value_in_list(get_json_member(object, "id"), listed); });
}
