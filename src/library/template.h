#pragma once

#include <map>
#include <set>
#include <string>

#include "base/json.h"

/// The graph of a canvas template: what of a canvas's graph may leave the machine. Media are named by canvas
/// assets while it is published, and by files of the library once it is stored.

/// A copy with the known fields only, its texts checked. Also for stored graphs, which others may have
/// written. Throws ApiError 400.
Json sanitize_template_graph(const Json& graph);

/// All media that the graph names, in the order in which they are copied. Throws ApiError 400
/// "模板素材过多，请分批分享".
std::set<std::string> collect_template_asset_refs(const Json& graph);

/// Gives all media their new names. Throws ApiError 400 for one that has none.
void rewrite_template_asset_refs(Json& graph, const std::map<std::string, std::string>& names);
