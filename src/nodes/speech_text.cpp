#include "nodes/speech_text.h"

#include <algorithm>
#include <iterator>

std::string find_speech_text(PortValues& values, const Json& node)
{
    const PortValue own{.text = get_trimmed_str(node, "prompt")};
    const std::string& id = get_json_str(node, "id");
    const std::string& mode = get_json_str(get_json_member(node, "data"), "promptMode");
    std::vector<PortValue> texts = values.find_arriving(id, "prompt");
    std::ranges::move(values.find_arriving(id, "text"), std::back_inserter(texts));
    // A wire that carries nothing yet counts, too: the card shows that it waits, not the words below.
    if (texts.empty() || mode == "local") return own.text;
    if (mode == "append") texts.push_back(own);
    return join_texts(texts);
}
