#include "assistant/contract.h"

#include "base/resources.h"
#include "base/text.h"
#include "models/longest_prompt.h"

namespace {

std::string join(const Json& texts, std::string_view separator)
{
    std::string joined;
    for (const Json& text : texts) {
        if (!joined.empty()) joined += separator;
        joined += text.get_ref<const std::string&>();
    }
    return joined;
}

Json read_contract()
{
    Json contract = parse_json(resource_text("assistant/contract.json"));
    std::string instructions = join(contract["instructions"], "\n");
    for (const char* list : {"kinds", "createKinds"}) {
        instructions
            = replace_all(std::move(instructions), "{" + std::string(list) + "}", join(contract[list], "、"));
    }
    contract["instructions"]
        = replace_all(std::move(instructions), "{longestPrompt}", std::to_string(longest_prompt));
    return contract;
}

}

const Json& load_workflow_contract()
{
    static const Json contract = read_contract();
    return contract;
}
