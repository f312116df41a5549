/*
 * Reads an order as it has reached the relay and passes it to the makers within the same process.
 * read_relay_order sorts a JSON body or a form into a RelayOrder. ask_maker sends a new body under
 * the relay's own key, hand_on the original headers and body; both go through ask, which looks for
 * a refusal, calls the router and records what was paid. ask_for_film goes straight to the router,
 * with neither refusal nor record.
 */
#include "order.h"

#include "../protocols.h"
#include "../refusals.h"
#include "../rules.h"
#include "../script.h"
#include "support/request.h"

namespace {

const http::Router& all_makers()
{
    // Built once, at the first call, and only read afterwards, so that requests can share it.
    static const http::Router makers = [] {
        http::Router router;
        router.add(protocol_routes());
        return router;
    }();
    return makers;
}

http::Response ask(
    AppState& state, const http::Headers& headers, const std::string& path, const std::string& body)
{
    http::Request request = support::make_request("POST", path, headers, body);
    const Json order = describe_request(request, body);
    // Must come before the router is called: a refused order reaches no maker and is never
    // recorded as paid.
    if (auto refusal = refuse(order)) return std::move(*refusal);
    http::Response answer = all_makers().handle(state, request);
    if (answer.status == 200) state.shared<Script>().record_paid(order);
    return answer;
}

/// Texts of one name are a list.
void add_text(Json& place, Json text)
{
    if (place.is_null()) {
        place = std::move(text);
        return;
    }
    // The first text stands alone, the second makes a list: "a", then ["a", "b"]. Later ones are
    // appended.
    if (!place.is_array()) place = Json::array({place});
    place.push_back(std::move(text));
}

}

RelayOrder read_relay_order(const Json& request, http::Headers headers, std::string body)
{
    const std::string& target = get_json_str(request, "target");
    RelayOrder order{.path = target.substr(0, target.find('?')),
        .fields = get_json_member(request, "json"),
        .headers = std::move(headers),
        .body = std::move(body)};
    if (request.contains("parts")) {
        order.is_form = true;
        order.fields = Json::object();
        for (OrderField& field :
            read_order_fields(request, {{"form", "always"}, {"fields", Json::object()}})) {
            if (field.is_file)
                order.files.push_back(std::move(field));
            else
                add_text(order.fields[field.path], std::move(field.value));
        }
    }
    // A form has an object by now, so this stops only JSON orders whose body is missing or is
    // something else, such as a list.
    if (!order.fields.is_object()) throw Fault{Fault::value, "", "the body must be a JSON object or a form"};
    order.model = get_json_str(order.fields, "model");
    if (order.model.empty()) { // "/v1beta/models/NAME:generateContent"
        order.model = order.path.substr(order.path.rfind('/') + 1);
        // Without a colon find() gives npos, and the smaller of the two keeps the name whole
        // instead of asking for an impossible size.
        order.model.resize(std::min(order.model.find(':'), order.model.size()));
    }
    return order;
}

http::Response ask_maker(AppState& state, const RelayOrder& order, const std::string& path, const Json& body)
{
    // Each maker looks for the key in his own place.
    const http::Headers headers{{"content-type", "application/json"},
        {"authorization", "Bearer of-the-relay"}, {"x-key", "of-the-relay"},
        {"host", std::string(order.headers.get("host").value_or(""))}};
    // The host is the caller's, or empty if he sent none; the rest of his headers stay behind.
    return ask(state, headers, path, json_value_to_string(body));
}

http::Response hand_on(AppState& state, const RelayOrder& order)
{
    return ask(state, order.headers, order.path, order.body);
}

http::Response ask_for_film(AppState& state, const std::string& path, const http::Headers& headers)
{
    http::Request request = support::make_request("GET", path, headers);
    return all_makers().handle(state, request);
}

Json read_answer(const http::Response& answer)
{
    return parse_json(std::get<std::string>(answer.body));
}

std::string data_url(const OrderField& file)
{
    return "data:" + get_json_str(file.value, "mimeType") + ";base64," + get_json_str(file.value, "data");
}
