#pragma once

#include "base/json.h"
#include "models/effective.h"

/// What the model gets to know of a canvas: its nodes, the ports of their kinds, the links, to which node
/// each attached picture belongs, and the models that can be used. `dataflow` is that of the stored canvas,
/// `document` the application data with its `settings`. `options` are
///   "selectedNodeIds"  what the user has selected
///   "resultNodeIds"    what was made last
///   "selectedSince"    whether the user has selected others since
///   "textNodeIds"      cards whose texts are whole, as are those of selected nodes and of what feeds them;
///                      of all others the model reads the beginning
///   "imageAssetIds"    the attached pictures
///   "focusOnly"        leaves out all other nodes, unless there is "includeCanvasImages"
Json build_workflow_context(
    const Json& dataflow, const Json& document, const EffectiveSettings& settings, const Json& options);

/// The plan for the canvas of that `context`. A model writes no more than it has read: where it repeats the
/// beginning of a text, the plan gets all of it, and in place of one that changes such a text stands an
/// answer to the user.
Json keep_whole_texts(Json plan, const Json& context, const Json& dataflow);

/// The ports of a node.
Json list_node_ports(const Json& node);
