#include "assistant/turn_request.h"

#include <algorithm>
#include <array>

#include "base/error.h"
#include "base/text.h"
#include "records/canvas_text.h"

namespace {

constexpr std::size_t max_messages = 40;
constexpr std::size_t max_images = 8;
constexpr std::size_t max_selected_nodes = 300;

bool is_message(const Json& message)
{
    const std::string& role = get_json_str(message, "role");
    const std::string& content = get_json_str(message, "content");
    return (role == "user" || role == "assistant") && !trim(content).empty()
        && count_code_points(content) <= longest_canvas_text;
}

bool is_name(const Json& value)
{
    if (!value.is_string()) return false;
    const std::size_t length = count_code_points(value.get_ref<const std::string&>());
    return length >= 1 && length <= 200;
}

bool is_node_id(const Json& value)
{
    return is_name(value) && value.get_ref<const std::string&>().find_first_of("/\\") == std::string::npos;
}

bool are_model_defaults(const Json& value)
{
    constexpr std::array<std::string_view, 5> kinds{"chat", "image", "speech", "video", "mark"};
    if (!value.is_object()) return false;
    for (const auto& [kind, model_id] : value.items()) {
        if (std::ranges::count(kinds, kind) == 0 || !is_name(model_id)) return false;
    }
    return true;
}

bool is_workflow_option(const std::string& key, const Json& value)
{
    constexpr std::array lists{"selectedNodeIds", "resultNodeIds", "textNodeIds"};
    if (std::ranges::count(lists, key) > 0) {
        return value.is_array() && value.size() <= max_selected_nodes
            && std::ranges::all_of(value, is_node_id);
    }
    if (key == "modelDefaults") return are_model_defaults(value);
    constexpr std::array flags{"includeCanvasImages", "activeOnly", "focusOnly", "selectedSince"};
    return std::ranges::count(flags, key) > 0 && value.is_boolean();
}

}

std::optional<std::string_view> chosen_model_id(const Json& body)
{
    const Json& id = get_json_member(body, "modelId");
    if (!id.is_string()) return std::nullopt;
    return id.get_ref<const std::string&>();
}

const Json& check_messages(const Json& body)
{
    const Json& messages = get_json_array(body, "messages");
    if (messages.empty() || messages.size() > max_messages || get_json_str(messages.back(), "role") != "user"
        || !std::ranges::all_of(messages, is_message)) {
        throw ApiError(400, "对话内容无效");
    }
    return messages;
}

const Json& check_image_ids(const Json& body)
{
    const Json& ids = get_json_member(body, "imageAssetIds");
    if (!ids.is_null() && (!ids.is_array() || ids.size() > max_images)) {
        throw ApiError(400, "图像上下文无效");
    }
    return ids;
}

void check_workflow_options(const Json& options)
{
    const ApiError refusal(400, "工作流上下文无效");
    if (!options.is_object()) throw refusal;
    for (const auto& [key, value] : options.items()) {
        if (!is_workflow_option(key, value)) throw refusal;
    }
}
