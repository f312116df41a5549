#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "retouch/selection.h"

/// Gives the content of a canvas asset. Its errors pass through the functions below.
using AssetReader = std::function<std::string(const std::string& asset_id)>;

/// The area that an edit may change, sharp, for a picture of that size: the selection and the masks of all
/// `editRegions` of the request; everything when there are neither. Throws InternalError with a text for the
/// user.
SelectionMask build_local_edit_mask(
    const AssetReader& read_asset, const Json& request, std::uint32_t width, std::uint32_t height);

/// Puts a model's answer to a precision edit back into its source. `job` is the record of the canvas job.
/// Returns a PNG of the source's size. Throws ResultShapeError when the answer has another shape than was
/// ordered, InternalError for everything else.
std::string paste_back_precision_edit(
    const AssetReader& read_asset, const Json& job, std::string_view model_output);
