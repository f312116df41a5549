/*
 * Ties a request to one item of a canvas and reads or stores the assets that belong to it. The
 * constructor loads the canvas and finds the item; the other methods work on that loaded document,
 * so later changes to the stored canvas don't show in it.
 */
#include "edits/canvas_picture.h"

#include "base/error.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"

// `item_` refers into the document that `canvas_` holds, so `canvas_` must stay declared before
// it.
CanvasPicture::CanvasPicture(AppState& state, std::string_view canvas_id, const Json& body)
    : state_(state)
    , canvas_(load_edit_canvas(state, canvas_id))
    , item_(find_canvas_item(*canvas_, require_str_field(body, "sourceItemId")))
{
}

void CanvasPicture::check_version(const Json& body, const char* refusal) const
{
    if (!json_equal(get_json_member(item_, "assetId"), get_json_member(body, "sourceAssetId"))) {
        throw ApiError(409, refusal);
    }
}

std::string CanvasPicture::read(const Json& value, const char* key) const
{
    return read_edit_asset(state_, *canvas_, require_str_field(value, key)).bytes;
}

std::optional<std::string> CanvasPicture::read_raster_mask(const Json& selection) const
{
    const Json& id = get_json_member(selection, "rasterMaskAssetId");
    if (!id.is_string()) return std::nullopt;
    return read_edit_asset(state_, *canvas_, id.get_ref<const std::string&>()).bytes;
}

// The size is the caller's: without a selection object the result is an empty mask of just that
// size.
SelectionMask CanvasPicture::current_selection(std::uint32_t width, std::uint32_t height) const
{
    const auto raster_mask = read_raster_mask(item_);
    if (!get_json_member(item_, "selection").is_object()) return SelectionMask(width, height);
    return build_selection_mask(item_, width, height, raster_mask);
}

Json CanvasPicture::save(std::string_view png) const
{
    return save_edit_asset(state_, *canvas_, png, "image/png");
}

Json CanvasPicture::save_selection(const SelectionMask& mask) const
{
    // No box means that no pixel is selected, so both members are cleared together.
    const std::optional<SelectionRect> box = mask_bounding_box(mask);
    if (!box) return {{"rasterMaskAssetId", nullptr}, {"selection", nullptr}};
    return {{"rasterMaskAssetId", save(encode_mask_png(mask))["id"]}, {"selection", box->json()}};
}
