#include "settings/batch.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "models/effective.h"
#include "models/settings.h"
#include "settings/edit.h"
#include "settings/model_rules.h"
#include "settings/records.h"
#include "settings/view.h"

namespace {

constexpr std::string_view modes[] = {"primary", "backup", "replace", "unbound"};

struct Binding {
    std::string connection_id, mode;
    // Which models. Empty ones are no condition.
    std::string series, kind;
    std::set<std::string> model_ids;
    Json enable; // a boolean, or anything else to leave it to the connection
};

Binding read_binding(const Json& body)
{
    Binding binding{get_trimmed_str(body, "connectionId"), get_trimmed_str(body, "mode", "primary"),
        get_trimmed_str(body, "series"), get_trimmed_str(body, "kind"), {}, get_json_member(body, "enable")};
    if (binding.connection_id.empty()) throw bad_request_error("请选择要绑定的 API 连接");
    if (!std::ranges::count(modes, binding.mode)) {
        throw bad_request_error("批量绑定模式仅支持 primary / backup / replace / unbound");
    }

    const Json& ids = get_json_array(body, "modelIds");
    for (const Json& id : ids) binding.model_ids.insert(get_trimmed_str(id));
    binding.model_ids.erase("");
    const bool exact = !binding.model_ids.empty() && binding.model_ids.size() == ids.size()
        && !body.contains("series") && !body.contains("kind");
    if (binding.mode == "unbound" && !exact) {
        throw bad_request_error("请明确选择要启用的模型，不要按系列或分类绑定");
    }
    if (binding.model_ids.empty() && binding.series.empty() && binding.kind.empty()) {
        throw bad_request_error("请指定要批量绑定的系列、分类或模型列表");
    }
    return binding;
}

std::vector<Json*> select_models(Json& settings, const Binding& binding)
{
    std::vector<Json*> selected;
    if (!get_json_member(settings, "models").is_array()) return selected;
    for (Json& model : settings["models"]) {
        if ((binding.series.empty() || get_json_str(model, "series") == binding.series)
            && (binding.kind.empty() || get_json_str(model, "kind") == binding.kind)
            && (binding.model_ids.empty() || binding.model_ids.contains(get_json_str(model, "id")))) {
            selected.push_back(&model);
        }
    }
    return selected;
}

auto leads_over(const std::string& connection_id)
{
    return
        [&connection_id](const Json& route) { return get_json_str(route, "connectionId") == connection_id; };
}

/// The model's first route over the connection, or a new one.
Json choose_route(const Json& routes, const std::string& connection_id)
{
    const auto known = std::ranges::find_if(routes, leads_over(connection_id));
    return known == routes.end() ? Json{{"connectionId", connection_id}} : *known;
}

Json bind_routes(Json routes, const Binding& binding)
{
    Json route = choose_route(routes, binding.connection_id);
    if (binding.mode == "replace") return Json::array({std::move(route)});

    auto& list = routes.get_ref<Json::array_t&>();
    if (binding.mode == "primary") {
        std::erase_if(list, leads_over(binding.connection_id));
        list.insert(list.begin(), std::move(route));
    } else if (std::ranges::none_of(list, leads_over(binding.connection_id))) {
        list.push_back(std::move(route));
    }
    return routes;
}

/// The selection must still be what the user saw.
void check_unbound(
    const Json& settings, const Binding& binding, const Json* connection, const std::vector<Json*>& selected)
{
    const bool unchanged = connection && selected.size() == binding.model_ids.size()
        && std::ranges::all_of(selected, [&](const Json* model) {
               return is_connection_usable(*connection, *model)
                   && get_json_array(get_json_member(settings, "routes"), get_json_str(*model, "id")).empty();
           });
    if (!unchanged) throw ApiError(409, "模型或连接已变更，请刷新后重试");
}

/// Appends the ids of the bound models to `ids`.
void bind_models(Json& settings, const Binding& binding, Json& ids)
{
    const Json* const connection = find_by_id(settings["connections"], binding.connection_id);
    const std::vector<Json*> selected = select_models(settings, binding);
    if (binding.mode == "unbound") check_unbound(settings, binding, connection, selected);
    if (!connection) throw make_not_found_error("指定的 API 连接不存在");
    if (selected.empty()) throw bad_request_error("未找到符合条件的模型");

    Json& routes = settings["routes"];
    for (Json* const model : selected) {
        const std::string& id = get_json_str(*model, "id");
        Json bound = get_json_array(routes, id);
        check_minimax_official_routes(
            settings, *model, Json::array({choose_route(bound, binding.connection_id)}));
        routes[id] = bind_routes(std::move(bound), binding);
        if (binding.enable.is_boolean()) {
            (*model)["enabled"] = binding.enable;
        } else if (is_connection_usable(*connection, *model)) {
            (*model)["enabled"] = true;
        }
        ids.push_back(id);
    }
}

std::string require_id(const Json& update, const char* key, const char* missing)
{
    std::string id = get_trimmed_str(update, key);
    if (id.empty()) throw bad_request_error(missing);
    return id;
}

/// The one route of an image model over the connection.
Json& find_image_route(Json& settings, const std::string& model_id, const std::string& connection_id)
{
    const Json* const model = find_by_id(settings["models"], model_id);
    const Json& routes = get_json_array(get_json_member(settings, "routes"), model_id);
    if (!model || get_json_str(*model, "kind") != "image"
        || !find_by_id(settings["connections"], connection_id)
        || std::ranges::none_of(routes, leads_over(connection_id))) {
        throw make_stale_settings_error();
    }
    return *std::ranges::find_if(settings["routes"][model_id], leads_over(connection_id));
}

Json read_image_prices(const Json& update)
{
    const Json& given = get_json_member(update, "imagePricesYuan");
    if (!given.is_object()) throw bad_request_error("缺少图片线路单价");
    Json prices = Json::object();
    for (const auto& [resolution, value] : given.items()) {
        const auto price = parse_image_price(resolution, value);
        if (!price) throw bad_request_error("仅支持 1K、2K、4K 单价，金额须为 0 至 1,000,000 元");
        prices[resolution] = *price;
    }
    return prices;
}

}

http::Response batch_bind_models(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    std::vector<Binding> bindings;
    if (const Json& given = get_json_array(body, "bindings"); !given.empty()) {
        std::ranges::transform(given, std::back_inserter(bindings), read_binding);
    } else {
        bindings.push_back(read_binding(body));
    }
    return edit_model_settings(state, [&](const DataLock&, Json& settings) -> Json {
        Json ids = Json::array();
        for (const Binding& binding : bindings) bind_models(settings, binding, ids);
        return {{"updatedCount", ids.size()}, {"updatedModelIds", ids}};
    });
}

http::Response batch_set_prices(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const Json& updates = get_json_array(body, "updates");
    if (updates.empty()) throw bad_request_error("请选择要更新单价的图片线路");

    // Prices belong to the settings that the user sees; older ones are not brought up to date for them.
    const DataLock lock(state);
    const SharedJson document = load_app_data(lock);
    Json settings = get_json_member(*document, "apiSettingsV2");
    if (!is_api_settings_v2(settings)) throw make_stale_settings_error();
    join_doubled_routes(settings["routes"], settings["models"]);

    std::set<std::pair<std::string, std::string>> seen;
    for (const Json& update : updates) {
        const std::string model_id = require_id(update, "modelId", "缺少图片模型 ID");
        const std::string connection_id = require_id(update, "connectionId", "缺少连接 ID");
        if (!seen.emplace(model_id, connection_id).second) {
            throw bad_request_error("同一图片线路不能重复提交");
        }
        Json& route = find_image_route(settings, model_id, connection_id);
        route["imagePricesYuan"] = read_image_prices(update);
    }
    return answer_edit(
        lock, *save_model_settings(lock, *document, std::move(settings)), {{"updatedCount", updates.size()}});
}
