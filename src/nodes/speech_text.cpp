#include "nodes/speech_text.h"

#include <algorithm>
#include <set>

#include "base/text.h"

namespace {

constexpr std::size_t most_nodes = 100;

/// The texts that are not empty, one a line.
std::string join(std::initializer_list<std::string_view> texts)
{
    std::string result;
    for (const std::string_view text : texts) {
        if (!result.empty() && !text.empty()) result += '\n';
        result += text;
    }
    return result;
}

std::string last_answer(const Json& messages)
{
    const auto message = std::find_if(messages.rbegin(), messages.rend(),
        [](const Json& one) { return get_json_str(one, "role") == "assistant"; });
    return message == messages.rend() ? "" : get_json_str(*message, "content");
}

class Gathering {
public:
    explicit Gathering(const Json& dataflow)
        : dataflow_(dataflow)
    {
    }

    std::string text_of(std::string_view node_id)
    {
        if (!visited_.insert(node_id).second || visited_.size() > most_nodes) return "";
        const Json& nodes = get_json_array(dataflow_, "nodes");
        const auto node = std::ranges::find_if(
            nodes, [&](const Json& one) { return get_json_member(one, "id") == node_id; });
        if (node == nodes.end()) return "";
        if (get_json_str(*node, "kind") == "ai-chat") return last_answer(get_json_array(*node, "messages"));

        const std::string own = get_trimmed_str(*node, "prompt");
        const std::string linked = linked_text(node_id);
        const std::string& mode = get_json_str(get_json_member(*node, "data"), "promptMode");
        if (mode == "append") return join({linked, own});
        return mode == "local" || linked.empty() ? own : linked;
    }

private:
    std::string linked_text(std::string_view node_id)
    {
        std::string text;
        for (const Json& link : get_json_array(dataflow_, "links")) {
            const Json& target = get_json_member(link, "to");
            const std::string& port = get_json_str(target, "portId");
            if (get_json_member(target, "nodeId") != node_id || (port != "text" && port != "prompt"))
                continue;
            text = join({text, text_of(get_json_str(get_json_member(link, "from"), "nodeId"))});
        }
        return text;
    }

    const Json& dataflow_;
    std::set<std::string_view> visited_;
};

}

const Json* find_tts_node(const Json& nodes, std::string_view node_id)
{
    const auto node = std::ranges::find_if(nodes, [&](const Json& one) {
        return get_json_member(one, "id") == node_id && get_json_str(one, "kind") == "ai-tts";
    });
    return node == nodes.end() ? nullptr : &*node;
}

std::string gather_speech_text(const Json& dataflow, std::string_view node_id)
{
    return Gathering(dataflow).text_of(node_id);
}
