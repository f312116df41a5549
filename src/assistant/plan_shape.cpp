#include "assistant/plan_shape.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <functional>
#include <vector>

#include "assistant/contract.h"
#include "assistant/loose_json.h"
#include "base/ids.h"
#include "base/text.h"
#include "records/canvas_text.h"

// Each function up to `by_action` makes the check of one kind of value; together they spell out the shape.

namespace {

/// True when the value fits. May complete or trim it.
using Check = std::function<bool(Json& value)>;

struct Member {
    enum Presence { required, optional };

    Member(const char* key, Check check, Presence presence = required)
        : key(key)
        , check(std::move(check))
        , presence(presence)
    {
    }
    /// May be left out and then has this value.
    Member(const char* key, Check check, Json otherwise)
        : key(key)
        , check(std::move(check))
        , presence(optional)
        , otherwise(std::move(otherwise))
    {
    }

    const char* key;
    Check check;
    Presence presence;
    Json otherwise = Json::value_t::discarded;
};

/// These members; null stands for a missing one, and all others are taken away.
Check object(std::vector<Member> members)
{
    return [members = std::move(members)](Json& value) {
        if (!value.is_object()) return false;
        Json known = Json::object();
        for (const Member& member : members) {
            if (get_json_member(value, member.key).is_null()) value.erase(member.key);
            if (!value.contains(member.key) && !member.otherwise.is_discarded()) {
                value[member.key] = member.otherwise;
            }
            const auto found = value.find(member.key);
            if (found == value.end()) {
                if (member.presence == Member::required) return false;
                continue;
            }
            if (!member.check(*found)) return false;
            known[member.key] = *found;
        }
        value = std::move(known);
        return true;
    };
}

Check list(std::size_t least, std::size_t most, Check element)
{
    return [=](Json& value) {
        return value.is_array() && value.size() >= least && value.size() <= most
            && std::ranges::all_of(value, element);
    };
}

bool has_length(const Json& value, std::size_t least, std::size_t most)
{
    if (!value.is_string()) return false;
    const std::size_t length = count_code_points(value.get_ref<const std::string&>());
    return length >= least && length <= most;
}

Check text(std::size_t least, std::size_t most)
{
    return [=](Json& value) {
        if (value.is_number()) value = value.dump();
        return has_length(value, least, most);
    };
}

Check trimmed_text(std::size_t most)
{
    return [=](Json& value) {
        if (value.is_string()) value = get_trimmed_str(value);
        return has_length(value, 1, most);
    };
}

Check number(double least, double most)
{
    return [=](Json& value) {
        if (!make_number(value)) return false;
        const double number = value.get<double>();
        return number >= least && number <= most;
    };
}

Check whole_number(double least, double most)
{
    return [in_range = number(least, most)](Json& value) {
        return in_range(value) && std::trunc(value.get<double>()) == value.get<double>();
    };
}

Check one_of(std::vector<std::string> texts)
{
    return [texts = std::move(texts)](const Json& value) {
        return value.is_string() && std::ranges::count(texts, value.get_ref<const std::string&>()) > 0;
    };
}

bool is_flag(const Json& value)
{
    return value.is_boolean();
}

/// The id of something that is on the canvas already; new things have names that the model makes up.
bool is_stored_id(const Json& value)
{
    return value.is_string() && parse_uuid(value.get_ref<const std::string&>());
}

/// A crop lies inside its picture, whose sides are 1.
bool ends_inside(const Json& rect)
{
    const auto side = [&](const char* key) { return rect[key].get<double>(); };
    return side("x") + side("width") <= 1 && side("y") + side("height") <= 1;
}

/// A change, or the removal of what is there.
Check by_action(Check upsert)
{
    return
        [upsert = std::move(upsert), remove = object({{"action", one_of({"delete"})}, {"id", is_stored_id}})](
            Json& value) { return remove(value) || upsert(value); };
}

/// The page's `reply.ts` says the same; `tests/assistant/plan_shapes.json` holds both to it.
Check make_plan_check()
{
    const auto optional = Member::optional;
    const Json nothing = Json::array();
    const Check id = text(1, 200);
    const Check coordinate = number(-1'000'000, 1'000'000);
    const Check asset_index = whole_number(0, 99);

    const Check labelled = object({{"label", text(1, 120)}, {"recommended", is_flag, optional}});
    const Check option = [labelled](Json& value) {
        if (value.is_string()) value = {{"label", std::move(value)}};
        return labelled(value);
    };
    const Check question = object({{"id", id}, {"prompt", text(1, 300)}, {"multiple", is_flag, false},
        {"options", list(2, 5, option)}});
    const Check step = object({{"id", id}, {"label", text(1, 160)}});

    const Check place = number(0, 0.999999);
    const Check side = number(DBL_MIN, 1);
    const Check sides = object({{"x", place}, {"y", place}, {"width", side}, {"height", side}});
    const Check rect = [sides](Json& value) { return sides(value) && ends_inside(value); };
    const Check crop = object(
        {{"id", id}, {"sourceNodeId", is_stored_id}, {"assetIndex", asset_index, 0}, {"rect", rect}});

    std::vector<std::string> shapes(plan_aspect_ratios.begin(), plan_aspect_ratios.end());
    shapes.push_back("auto");
    const Check node = object({
        {"id", id},
        {"kind", one_of(load_workflow_contract()["kinds"])},
        {"title", text(0, 120), optional},
        {"prompt", text(0, longest_canvas_text), optional},
        {"modelId", id, optional},
        {"aspectRatio", one_of(std::move(shapes)), optional},
        {"resolution", text(0, 50), optional},
        {"quantity", whole_number(1, 4), optional},
        {"position", object({{"x", coordinate}, {"y", coordinate}}), optional},
        {"collapsed", is_flag, optional},
    });
    const Check end = object({{"nodeId", id}, {"portId", id}});
    const Check comparison = object({{"sourceNodeId", id}, {"resultNodeId", id},
        {"sourceAssetIndex", asset_index, 0}, {"resultAssetIndex", asset_index, 0}});

    const Check upsert = one_of({"upsert"});
    const Check note = object({{"action", upsert}, {"id", id}, {"text", text(0, 4'000)}, {"x", coordinate},
        {"y", coordinate}, {"width", number(80, 640)}});
    const Check group = object({{"action", upsert}, {"id", id}, {"memberIds", list(2, 500, id)},
        {"title", trimmed_text(120), optional}});

    return object({
        {"reply", trimmed_text(longest_canvas_text)},
        {"adjusted", is_flag, optional},
        {"look", list(0, 100, id), nothing},
        {"questions", list(0, 3, question), nothing},
        {"plan", object({{"title", text(1, 120)}, {"steps", list(1, 8, step)}}), optional},
        {"crops", list(0, 4, crop), nothing},
        {"nodes", list(0, 8, node), nothing},
        {"links", list(0, 16, object({{"from", end}, {"to", end}})), nothing},
        {"run", list(0, 4, id), nothing},
        {"comparisons", list(0, 1, comparison), nothing},
        {"deleteNodes", list(0, 20, is_stored_id), nothing},
        {"deleteLinks", list(0, 40, is_stored_id), nothing},
        {"notes", list(0, 40, by_action(note)), nothing},
        {"groups", list(0, 40, by_action(group)), nothing},
        {"wireStyle", one_of({"bezier", "rounded"}), optional},
    });
}

}

bool has_canvas_operations(const Json& plan)
{
    constexpr std::array lists{
        "crops", "nodes", "links", "run", "comparisons", "deleteNodes", "deleteLinks", "notes", "groups"};
    return std::ranges::any_of(lists, [&](const char* key) { return !get_json_array(plan, key).empty(); });
}

bool fit_plan_shape(Json& plan)
{
    static const Check check = make_plan_check();
    return check(plan);
}
