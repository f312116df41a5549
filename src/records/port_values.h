#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/json.h"

/// Asset ids in their order, without repeats. They live in the dataflow.
using AssetIds = std::vector<std::string_view>;

/// What leaves a node through one of its ports.
struct PortValue {
    AssetIds assets = {};
    std::string text = {};
    const Json* audio_edit
        = nullptr; // of the first asset (media/audio_edit_spec.h); it lives in the dataflow
};

/// Finds what the ports of a canvas's nodes carry: a node may hold something itself, or show what others send
/// it. The page draws its cards by the same rules (`web/src/model/flow/values.ts`), so that services get what
/// the user sees. `tests/assistant/attached_pictures.json` and `tests/nodes/spoken_texts.json` hold both to
/// them.
class PortValues {
public:
    /// `dataflow` must outlive this.
    explicit PortValues(const Json& dataflow);

    /// Null when no node has that id.
    const Json* find_node(std::string_view node_id) const;

    /// What an output port carries. A loop ends where it meets a port again.
    PortValue find_value(std::string_view node_id, std::string_view port_id);

    /// What arrives at an input port: a value for each link, in their order.
    std::vector<PortValue> find_arriving(std::string_view node_id, std::string_view port_id);

private:
    PortValue read_node(const Json& node, std::string_view port_id);
    PortValue read_display(const Json& node, std::string_view port_id);
    std::vector<PortValue> find_shown(const Json& node);
    AssetIds find_source(const Json& node);

    std::unordered_map<std::string_view, const Json*> nodes_;
    std::unordered_map<std::string, std::vector<const Json*>> links_; // by the input that they lead to
    std::unordered_map<std::string, std::size_t> way_; // the ports between the first one asked for and here
    std::size_t cut_at_ = SIZE_MAX; // how far up the way a loop has led back from the value in work
    std::unordered_map<std::string, PortValue> known_;
};

/// The texts that are not blank, one a line. Once they are longer than any service takes, the rest is left
/// out: links that part and join again can double a text dozens of times.
std::string join_texts(const std::vector<PortValue>& values);
