#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "retouch/selection.h"
#include "store/state.h"

/// The picture on a canvas that a request is about. Everything here throws InternalError with a text for the
/// user; each access to an asset takes the data lock.
class CanvasPicture {
public:
    /// The picture that the body's `sourceItemId` names.
    CanvasPicture(AppState& state, std::string_view canvas_id, const Json& body);

    const Json& canvas() const { return *canvas_; }
    const Json& item() const { return item_; }

    /// Refuses work on a picture that has been replaced since the page saw it.
    void check_version(const Json& body, const char* refusal) const;

    /// The file of the asset that `value` names under `key`.
    std::string read(const Json& value, const char* key) const;
    /// The file that goes with a selection, if it has one.
    std::optional<std::string> read_raster_mask(const Json& selection) const;
    /// The picture's own selection; an empty mask when it has none.
    SelectionMask current_selection(std::uint32_t width, std::uint32_t height) const;

    /// Stores a new asset of the canvas and returns its record.
    Json save(std::string_view png) const;
    /// Stores what the picture's selection is to become: {"rasterMaskAssetId", "selection"}. Both are null,
    /// and nothing is stored, when nothing is selected.
    Json save_selection(const SelectionMask& mask) const;

private:
    AppState& state_;
    SharedJson canvas_;
    const Json& item_;
};
