#pragma once

#include "base/json.h"
#include "models/effective.h"

/// What the model gets to know of a canvas: its nodes with their ports, the links, which attached picture
/// belongs to which node, and the models that can be used. `dataflow` is that of the stored canvas,
/// `document` the application data with its `settings`. `options` are {"selectedNodeIds",
/// "namedNodeIds", "includeCanvasImages", "activeOnly", "focusOnly", "imageAssetIds"}; the pictures of named
/// nodes are not attached.
Json build_workflow_context(
    const Json& dataflow, const Json& document, const EffectiveSettings& settings, const Json& options);

/// The ports of a node.
Json list_node_ports(const Json& node);
