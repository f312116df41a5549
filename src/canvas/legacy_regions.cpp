#include "canvas/legacy_regions.h"

namespace {

Json copy_object(const Json& value)
{
    return value.is_object() ? value : Json::object();
}

/// A draft from before there were several regions.
Json single_region(const Json& work, const Json& draft)
{
    return {{"label", "旧矩形选区"}, {"selection", get_json_member(draft, "selection")},
        {"context", get_json_member(draft, "context")}, {"prompt", get_json_member(work, "prompt")},
        {"modelId", get_json_member(work, "modelId")}, {"patchSortOrder", 1},
        {"referenceSortOrders", get_json_member(draft, "referenceSortOrders")}};
}

}

Json find_input_asset_id(const Json& files, const Json& sort_order)
{
    for (const Json& file : files) {
        if (get_json_str(file, "kind") == "input"
            && json_equal(get_json_member(file, "sortOrder"), sort_order)) {
            return get_json_member(file, "id");
        }
    }
    return nullptr;
}

Json legacy_regions_of_work(const Json& work, const Json& files)
{
    const Json& draft = get_json_member(work, "localEdit");
    if (!draft.is_object()) return Json::array();
    const auto find = [&](const Json& sort_order) { return find_input_asset_id(files, sort_order); };
    Json sources = get_json_array(draft, "regions");
    if (sources.empty()) sources.push_back(single_region(work, draft));

    Json regions = Json::array();
    for (const Json& source : sources) {
        Json region = copy_object(source);
        region["patchAssetId"] = find(get_json_member(source, "patchSortOrder"));
        region["references"] = Json::array();
        for (const Json& sort_order : get_json_array(source, "referenceSortOrders"))
            region["references"].push_back({{"assetId", find(sort_order)}});
        region["versions"] = Json::array();
        for (const Json& known : get_json_array(source, "versions")) {
            Json version = copy_object(known);
            version["patchAssetId"] = find(get_json_member(known, "patchSortOrder"));
            if (version["patchAssetId"].is_string()) region["versions"].push_back(std::move(version));
        }
        regions.push_back(std::move(region));
    }
    return regions;
}
