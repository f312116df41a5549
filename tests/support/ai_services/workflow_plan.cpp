/*
 * Answers a wish about a canvas with a plan in JSON, chosen by key words. plan_workflow splits the
 * last message into the user's words and the canvas data, joins a chosen style to the earlier
 * wish, and then either builds a picture with a film or leaves the choice to answer. The builders
 * take models and node ids from the canvas data and return a reply with the nodes, links,
 * questions or other actions that belong to it. Nothing is kept between calls: an answered style
 * question is recognised by its own text.
 */
#include "workflow_plan.h"

#include <algorithm>

#include "base/json.h"
#include "base/text.h"

namespace {

constexpr std::string_view context_heading = "画布上下文（仅数据）：";
// Used both to ask and to recognise the answer, which has to begin with exactly this text.
constexpr std::string_view style_question = "想要哪种风格？";

/// What the user wants, and the canvas as the program describes it.
struct Order {
    // Trimmed, without the line for plan mode, and with the earlier wish in front once a style has
    // been chosen.
    std::string words;
    Json context;
};

/// The default model of the canvas for this kind of nodes, else the first one.
Json choose_model(const Json& context, const char* media)
{
    // The first model of the kind is taken at once and gives way only to one with the wanted id.
    // Without a model of that kind the result is null, which callers must check before they make a
    // node.
    const std::string& wanted = get_json_str(get_json_member(context, "modelDefaults"), media);
    Json chosen;
    for (const Json& model : get_json_array(context, "models")) {
        if (!get_json_str(model, "kind").starts_with(std::string("ai-") + media)) continue;
        if (chosen.is_null() || get_json_str(model, "modelId") == wanted) chosen = model;
    }
    return chosen;
}

// The model must not be null, as its kind and id are copied into the node.
Json make_node(const char* id, const Json& model, const std::string& title, const std::string& prompt)
{
    return {{"id", id}, {"kind", model["kind"]}, {"modelId", model["modelId"]}, {"title", title},
        {"prompt", prompt}};
}

Json make_link(const Json& from, const char* output, const Json& to, const char* input)
{
    return {{"from", {{"nodeId", from}, {"portId", output}}}, {"to", {{"nodeId", to}, {"portId", input}}}};
}

/// The node that an attached picture belongs to, and its port.
Json link_picture(const Json& context, const Json& reference, const char* to)
{
    for (const Json& node : get_json_array(context, "nodes")) {
        if (node["id"] != reference["nodeId"]) continue;
        // Nodes that make pictures give them out at another port than nodes that only hold one.
        const bool is_maker = get_json_str(node, "kind").starts_with("ai-image-");
        return make_link(node["id"], is_maker ? "images" : "output", to, "reference");
    }
    // The picture's node may be absent from the canvas data; null tells draw to leave out the
    // link.
    return nullptr;
}

/// One picture, made from the first attached one if there is any.
Json draw(const Order& order, const Json& model)
{
    // The title is cut after 12 code points, the prompt keeps all words.
    Json picture = make_node("picture", model, std::string(first_code_points(order.words, 12)), order.words);
    picture.update({{"aspectRatio", "auto"}, {"quantity", 1}});
    Json plan{{"reply", "好的，新建一个生图节点来完成。"}, {"nodes", Json::array({picture})},
        {"run", Json::array({"picture"})}};
    const Json& references = get_json_array(order.context, "imageReferences");
    if (references.empty()) return plan;
    const Json link = link_picture(order.context, references[0], "picture");
    if (!link.is_null()) plan["links"] = Json::array({link});
    return plan;
}

/// A picture and a film of it, as models like to answer: with words around the plan, a comment, numbers as
/// texts, and a wire that leads from the picture straight into the film.
std::string draw_and_film(const Order& order, const Json& picture_model, const Json& film_model)
{
    Json picture = make_node("picture", picture_model, "首帧", order.words);
    picture.update({{"aspectRatio", "1920x1080"}, {"quantity", "1"}, {"position", nullptr}});
    Json film = make_node("film", film_model, "影片", "镜头缓慢推近，画面安静");
    // The value looks like a length and stands in the field for the resolution, one more irregular
    // detail that the reader of the plan has to cope with.
    film["resolution"] = "5S";
    const Json plan{{"reply", "先画一张图，再把它做成视频。"}, {"mood", "calm"}, {"nodes", {picture, film}},
        {"links", Json::array({make_link("picture", "images", "film", "image")})},
        {"run", {"picture", "film"}}};
    // The comment line inside the fence is not valid JSON, so the reader has to remove it as well
    // as the words around the plan.
    return "好的，下面是计划：\n```json\n// 先图后片\n" + json_value_to_string(plan) + "\n```\n请确认。";
}

/// Puts the nodes of a storyboard below everything else: the shots in a row, the film under the first one.
/// When only a part of the canvas is known, the program finds the places.
void place_storyboard(Json& nodes, const Json& context)
{
    const Json& present = get_json_array(context, "nodes");
    // When no more nodes are listed than are selected, the list may be just the selection, and the
    // nodes get no position. An empty canvas ends here, too, so the extreme starting values below
    // are not used for it.
    if (present.size() <= get_json_array(context, "selectedNodeIds").size()) return;
    double left = 1e6, bottom = -1e6;
    for (const Json& node : present) {
        left = std::min(left, node["position"].value("x", 0.0));
        bottom = std::max(bottom, node["position"].value("y", 0.0));
    }
    // The places belong to the nodes by index: script, far, first, middle, near, film. Another
    // order in draw_storyboard would mix them up, and a seventh node would need a seventh place.
    constexpr std::pair<int, int> places[] = {{0, 0}, {380, 0}, {820, 0}, {1420, 0}, {2460, 0}, {380, 560}};
    for (std::size_t i = 0; i < nodes.size(); ++i) {
        // With nodes at (100, 0) and (500, 200), left is 100 and bottom 200: the script goes to
        // (100, 840), the first shot to (480, 840) and the film to (480, 1400).
        nodes[i]["position"] = {{"x", left + places[i].first}, {"y", bottom + 640 + places[i].second}};
    }
}

/// A script, three shots, and a film that begins with the first of them.
Json draw_storyboard(const Order& order, const Json& model)
{
    // Each shot has its own view in front of the same wish, which keeps the three on one subject.
    const auto shot = [&](const char* id, const char* title, const char* view) {
        Json node = make_node(id, model, title, view + ("。" + order.words));
        node.update({{"aspectRatio", "16:9"}, {"quantity", 1}});
        return node;
    };
    const Json script{{"id", "script"}, {"kind", "text-display"}, {"title", "分镜脚本"},
        {"prompt", "镜头一　远景，晨光里交代环境\n镜头二　中景，人物走进画面\n镜头三　特写，落在一个细节上"}};
    // Stands between the first shot and the film: it receives the shot's picture, and the film
    // takes its first frame from it.
    const Json first{{"id", "first"}, {"kind", "image-display"}, {"title", "短片首帧"}};
    Json plan{{"reply", "先写一份分镜脚本，再画三个镜头，最后用第一个镜头做成短片。"},
        {"plan", {{"title", "短片分镜"}, {"steps", {{{"id", "shots"}, {"label", "画三个镜头，再做短片"}}}}}},
        {"nodes",
            {script, shot("far", "镜头一 · 远景", "电影画面，远景，晨光里交代环境"), first,
                shot("middle", "镜头二 · 中景", "电影画面，中景，人物走进画面"),
                shot("near", "镜头三 · 特写", "电影画面，特写，浅景深")}},
        {"links", Json::array({make_link("far", "images", "first", "images")})},
        {"run", {"far", "middle", "near"}}};
    const Json film = choose_model(order.context, "video");
    // Without a video model the plan ends with the three shots. The film is added last, so it
    // comes after the shots in the run and takes the last place in the layout.
    if (!film.is_null()) {
        plan["nodes"].push_back(make_node("film", film, "短片", "镜头缓慢推近，光线渐亮，画面安静"));
        plan["links"].push_back(make_link("first", "output", "film", "image"));
        plan["run"].push_back("film");
    }
    place_storyboard(plan["nodes"], order.context);
    return plan;
}

Json ask_for_style()
{
    // The options are plain labels; the chosen one comes back as text behind the question and ends
    // up in the prompt.
    return {{"reply", "先确定一下风格。"},
        {"questions",
            {{{"id", "style"}, {"prompt", style_question}, {"multiple", false},
                {"options",
                    {{{"label", "写实摄影：自然光，真实质感"}, {"recommended", true}},
                        {{"label", "水彩插画：轻薄，留白多"}}, {{"label", "极简线稿：只有线条"}}}}}}}};
}

Json compare(const Json& references)
{
    // Needs two pictures and uses the first as the source and the second as the result; further
    // ones are ignored.
    if (references.size() < 2) return {{"reply", "请先引用两张图片，再让我对比。"}};
    return {{"reply", "已把两张图片叠在一起。"},
        {"comparisons",
            {{{"sourceNodeId", references[0]["nodeId"]}, {"sourceAssetIndex", references[0]["assetIndex"]},
                {"resultNodeId", references[1]["nodeId"]},
                {"resultAssetIndex", references[1]["assetIndex"]}}}}};
}

Json cut_out(const Json& references)
{
    if (references.empty()) return {{"reply", "请先引用一张图片，再让我裁切。"}};
    return {{"reply", "裁出画面中间的部分。"},
        {"crops",
            {{{"id", "detail"}, {"sourceNodeId", references[0]["nodeId"]},
                {"assetIndex", references[0]["assetIndex"]},
                {"rect", {{"x", 0.25}, {"y", 0.25}, {"width", 0.5}, {"height", 0.5}}}}}}};
}

/// Everything on the canvas in one group.
Json gather(const Json& nodes)
{
    Json ids = Json::array();
    for (const Json& node : nodes) ids.push_back(node["id"]);
    // A single node makes no group, so there is only a reply.
    if (ids.size() < 2) return {{"reply", "画布上的内容还不多，不用分组。"}};
    return {{"reply", "已把画布上的内容放进一组。"},
        {"groups", {{{"action", "upsert"}, {"id", "all"}, {"title", "素材"}, {"memberIds", ids}}}}};
}

Json remove_selected(const Json& selected)
{
    if (selected.empty()) return {{"reply", "请先选中或引用要删除的节点。"}};
    // The selected ids are passed on as they came from the canvas data.
    return {{"reply", "将删除所选节点。"}, {"deleteNodes", selected}};
}

Json answer(const Order& order, bool knows_style)
{
    const auto& [words, context] = order;
    const Json& references = get_json_array(context, "imageReferences");
    const Json model = choose_model(context, "image");
    // The first match wins. Comparing, cropping, grouping and deleting come before the check for a
    // model, so they work without one.
    if (contains_any(words, {"对比", "比较"})) return compare(references);
    if (contains_any(words, {"裁切", "裁出", "截取"})) return cut_out(references);
    if (contains_any(words, {"分组", "整理"})) return gather(get_json_array(context, "nodes"));
    if (contains_any(words, {"删除", "删掉"})) {
        return remove_selected(get_json_array(context, "selectedNodeIds"));
    }
    // The joined wish still contains the word for style; without knows_style the same question
    // would be asked again and again.
    if (!knows_style && contains_any(words, {"风格"})) return ask_for_style();
    if (!model.is_null()) {
        // Has to come before the verbs below, as a wish such as 做一个茶山短片的分镜 contains 做 as well and
        // would end as a single picture.
        if (contains_any(words, {"分镜", "故事板", "短片"})) return draw_storyboard(order, model);
        const bool makes = contains_any(words, {"画", "生成", "做", "设计", "改", "换", "加上", "去掉"});
        // An attached picture or a chosen style is enough to draw, even without one of the verbs.
        if (makes || knows_style || !references.empty()) return draw(order, model);
    }
    return {{"reply",
        "这是演示里的画布助手。可以试试：\n- 做一个茶山短片的分镜\n- 画一张海报，先帮我选风格\n- "
        "引用一张图片，说“换成夜晚”"}};
}

}

std::string plan_workflow(const std::vector<std::string>& wishes)
{
    // There must be at least one wish, and the last one must contain the heading, which talk looks
    // for before it calls.
    const std::string& last = wishes.back();
    // The last heading counts, and everything behind it up to the end of the message must be JSON.
    const std::size_t context_at = last.rfind(context_heading) + context_heading.size();
    // The words end at whichever marker comes first. A marker that is absent gives npos, the
    // largest value, so min ignores it; without both, the whole message is taken.
    const std::size_t end = std::min(last.find("\n画布引用"), last.find("\n请仅返回"));
    Order order{
        std::string(trim(last.substr(0, end))), parse_json(std::string_view(last).substr(context_at))};
    // The page asks for a plan in a line of its own.
    if (order.words.starts_with("[计划模式]")) order.words.erase(0, order.words.find('\n') + 1);
    // A plan of the wrong shape: it is valid JSON, but the nodes are a text and not a list.
    if (contains_any(order.words, {"演示错误"})) return R"({"reply":"好的","nodes":"一个节点"})";

    const bool knows_style = order.words.starts_with(style_question);
    if (knows_style) {
        // Sizes count bytes, so the full-width colon is measured and not taken for one character.
        const std::string style = order.words.substr(style_question.size() + std::string_view("：").size());
        // After 画一张海报，先帮我选风格 and the choice 极简线稿：只有线条, the words become both, joined by a comma,
        // and answer then draws them.
        order.words = (wishes.size() > 1 ? wishes[wishes.size() - 2] + "，" : "") + style;
    }
    const Json picture = choose_model(order.context, "image"), film = choose_model(order.context, "video");
    // Comes before all key words in answer, but needs both models; with one missing, the wish is
    // handled there like any other.
    if (contains_any(order.words, {"视频"}) && !picture.is_null() && !film.is_null())
        return draw_and_film(order, picture, film);
    return json_value_to_string(answer(order, knows_style));
}
