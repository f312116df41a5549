#include "records/costs.h"

#include <algorithm>
#include <cmath>

#include "records/journals.h"

Json read_unit_price(const Json& journal)
{
    const Json& price = get_json_member(journal, "unitPriceYuan");
    if (!price.is_number()) return nullptr;
    const double yuan = price.get<double>();
    return std::isfinite(yuan) && yuan >= 0 ? Json(yuan) : Json(nullptr);
}

Json estimate_cost(const Json& journal)
{
    const Json price = read_unit_price(journal);
    if (price.is_null()) return nullptr;
    const auto results = std::ranges::count_if(
        get_json_array(journal, "outputs"), [](const Json& output) { return !is_left_out(output); });
    const double yuan = std::round(double(results) * price.get<double>() * 10000) / 10000;
    return std::isfinite(yuan) ? Json(yuan) : Json(nullptr);
}
