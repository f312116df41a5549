#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/json.h"

/// Asset ids in their order, without repeats. They live in the dataflow.
using AssetIds = std::vector<std::string_view>;

/// Finds the pictures that the ports of a canvas's nodes carry: a node may hold its own, or show what others
/// send it. The page finds them by the same rules (`web/src/model/flow/values.ts`): it attaches pictures to a
/// turn, and the server tells the model which is which. `tests/assistant/attached_pictures.json` holds both
/// to it.
class PortAssets {
public:
    /// `dataflow` must outlive this.
    explicit PortAssets(const Json& dataflow);

    /// What leaves the node through an output port. A loop ends where it meets a port again.
    AssetIds collect_port_assets(std::string_view node_id, std::string_view port_id);

private:
    /// What a port carries, and how far up the way there it was cut because of a loop.
    struct Found {
        AssetIds assets;
        std::size_t cut_at;
    };

    Found collect(std::string_view node_id, std::string_view port_id);
    AssetIds read_node(const Json& node, std::string_view port_id, std::size_t& cut_at);
    bool is_fed(std::string_view display_id) const;
    AssetIds collect_input_assets(std::string_view node_id, std::string_view port_id, std::size_t& cut_at);

    std::unordered_map<std::string_view, const Json*> nodes_;
    std::unordered_map<std::string, std::vector<const Json*>> links_; // by the input that they lead to
    std::unordered_map<std::string, std::size_t> way_; // the ports between the first one asked for and here
    std::unordered_map<std::string, AssetIds> known_;
};
