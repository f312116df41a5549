#include "edits/place.h"

#include <algorithm>

#include "base/error.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/jobs.h"

namespace {

constexpr std::size_t max_layers = 200;
constexpr double gap = 60; // between a layer and the new one at its right
constexpr double smallest_gap = 30; // layers that stand closer are in the way

double number_or(const Json& object, const char* key, double fallback)
{
    const Json& value = get_json_member(object, key);
    return value.is_number() ? value.get<double>() : fallback;
}

/// The source's selection, moved to the part that was edited.
void take_selection(Json& layer, const Json& job)
{
    const Json& source = get_json_member(job, "source");
    for (const char* key :
        {"baseSelection", "selectionBase", "maskPaths", "rasterMaskAssetId", "featherPx"}) {
        const Json& value = get_json_member(source, key);
        if (!value.is_null()) layer[key] = value;
    }
    layer["selection"] = get_json_member(job, "editSelection");
}

Json build_layer(const Json& job, const std::string& asset_id, const ImageSize& size)
{
    const Json& source = get_json_member(job, "source");
    const double source_width = number_or(source, "width", size.width);
    double width = source_width;
    if (get_json_member(job, "outpaint").is_object()) {
        // As much larger on the canvas as the picture has become.
        width = source_width * size.width / number_or(source, "sourceWidth", source_width);
    }
    Json layer{
        {"id", get_json_member(job, "requestId")},
        {"assetId", asset_id},
        {"kind", "result"},
        {"sourceId", get_json_member(source, "id")},
        {"x", number_or(source, "x", 0) + source_width + gap},
        {"y", get_json_member(source, "y")},
        {"width", width},
        {"height", width * size.height / size.width},
        {"sourceWidth", size.width},
        {"sourceHeight", size.height},
        {"visible", true},
        {"operation", get_json_member(job, "operation")},
        {"prompt", get_json_member(job, "instruction")},
        {"modelId", get_json_member(job, "modelId")},
        {"modelLabel", get_json_member(job, "modelLabel")},
        {"referenceImageAssetIds", get_json_member(job, "referenceAssetIds")},
    };
    if (get_json_flag(job, "localSelection") && !get_json_flag(job, "precisionEdit"))
        take_selection(layer, job);
    return layer;
}

bool is_in_the_way(const Json& other, const Json& layer)
{
    const auto left = [](const Json& one) { return number_or(one, "x", 0); };
    const auto right = [&](const Json& one) { return left(one) + number_or(one, "width", 0); };
    const auto top = [](const Json& one) { return number_or(one, "y", 0); };
    const auto bottom = [&](const Json& one) { return top(one) + number_or(one, "height", 0); };
    return get_json_flag(other, "visible") && left(other) < right(layer) + smallest_gap
        && right(other) + smallest_gap > left(layer) && top(other) < bottom(layer)
        && top(layer) < bottom(other);
}

/// Ends after as many steps as there are layers, whatever stands where.
void push_right(Json& layer, const Json& others)
{
    for (std::size_t step = 0; step < others.size(); ++step) {
        const auto other
            = std::ranges::find_if(others, [&](const Json& one) { return is_in_the_way(one, layer); });
        if (other == others.end()) return;
        layer["x"] = number_or(*other, "x", 0) + number_or(*other, "width", 0) + gap;
    }
}

bool has_layer(const Json& layers, const Json& id)
{
    return std::ranges::any_of(
        layers, [&](const Json& layer) { return json_equal(get_json_member(layer, "id"), id); });
}

}

SharedJson place_result(AppState& state, const Json& job, const std::string& asset_id, const ImageSize& size)
{
    Json layer = build_layer(job, asset_id, size);
    const DataLock lock(state);
    const SharedJson stored = load_edit_canvas(lock, get_json_str(job, "canvasId"));
    const Json& layers = get_json_member(get_json_member(*stored, "state"), "items");
    if (!layers.is_array()) throw ApiError(400, "画布图层数据无效");
    if (has_layer(layers, layer["id"])) return stored;

    Json canvas = *stored;
    Json& changed = canvas["state"]["items"];
    if (!has_layer(layers, layer["sourceId"])) {
        changed.push_back(get_json_member(job, "source"));
        changed.back()["visible"] = false;
    }
    if (changed.size() >= max_layers) throw ApiError(400, "画布已达到 200 个图层，请移除无用图层后重试");
    push_right(layer, changed);
    canvas["state"]["selectedId"] = layer["id"];
    changed.push_back(std::move(layer));
    if (!as_unsigned(get_json_member(canvas, "revision"))) canvas["revision"] = 0;
    return save_canvas(lock, std::move(canvas)).value;
}

Json describe_canvas_job(AppState& state, const Json& job)
{
    Json body{{"job", job}};
    if (get_json_str(job, "status") == job_status::completed)
        body["canvas"] = *load_edit_canvas(state, get_json_str(job, "canvasId"));
    return body;
}

Json place_edit_result(AppState& state, const Json& job, Json changes)
{
    const std::string& asset_id = require_str_field(job, "resultAssetId");
    const SharedJson before = load_edit_canvas(state, get_json_str(job, "canvasId"));
    const ImageSize size = read_image_size(read_edit_asset(state, *before, asset_id).bytes);
    const SharedJson canvas = place_result(state, job, asset_id, size);
    changes["status"] = job_status::completed;
    return {{"job", change_job_record(state, "jobs", job, changes)}, {"canvas", *canvas}};
}
