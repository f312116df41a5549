#pragma once

#include "base/json.h"

/// The regions that a work of the older local-edit editor was made of. There every picture is named by its
/// place among the work's input files; here by its id: `patchAssetId`, `references` [{`assetId`}], `versions`
/// [{`patchAssetId`}]. An empty array when the work has no such draft, or for null.
Json legacy_regions_of_work(const Json& work, const Json& files);

/// The `id` of the input file at this place among the files of a work; null when there is none.
Json find_input_asset_id(const Json& files, const Json& sort_order);
