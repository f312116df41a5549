#include "providers/marked_content.h"

#include "base/error.h"
#include "base/text.h"
#include "providers/ask_model.h"
#include "providers/services.h"

namespace {

constexpr std::size_t longest_label = 40;

}

Json label_marked_content(AppState& state, const Json& canvas, MarkedPicture marked,
    std::string_view instruction, std::optional<std::string_view> model_id)
{
    const auto started = std::chrono::steady_clock::now();
    const UpstreamRoute route = resolve_service_route(state, "mark", model_id);
    JsonBody order;
    Json content = Json::array({{{"type", "input_text"}, {"text", instruction}}});
    content.push_back(make_picture_part(order, std::move(marked.picture)));
    content.push_back(make_picture_part(order, std::move(marked.mask)));
    order.value = {{"instructions", "识别蒙版标出的图像内容。只返回不超过12个汉字的简短名称。"},
        {"input", Json::array({{{"role", "user"}, {"content", std::move(content)}}})}};

    const std::string text = ask_model(state, canvas, route, std::move(order), Sight::needed, started);
    return {{"label", first_code_points(text, longest_label)}};
}
