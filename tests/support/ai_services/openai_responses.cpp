// A model that talks, over the Responses API. Two relays have manners of their own, known by the model's
// name: one serves "deepseek-…" at chat completions only, one serves "…-codex" only as a stream.

#include "base/text.h"
#include "file_store.h"
#include "protocols.h"
#include "talker.h"

namespace {

// Thoughts count as well.
constexpr std::size_t thoughts = 1500;

http::Response refuse(int status, const char* message, const char* code)
{
    return http::json(status, {{"error", {{"message", message}, {"type", "new_api_error"}, {"code", code}}}});
}

// Needs "input" to be a list with at least one element, since its last element is measured for the
// usage.
Json make_response(const Json& order, const std::string& text)
{
    // Made-up but repeatable counts: code points stand in for tokens. A text of 40 code points
    // gives 1540 output tokens, because the thoughts are added to it.
    const std::size_t input = 20 + count_code_points(json_value_to_string(order.at("input").back())),
                      output = thoughts + count_code_points(text);
    return {{"id", "resp_1"}, {"object", "response"}, {"status", "completed"}, {"error", nullptr},
        {"output",
            {{{"type", "reasoning"}, {"id", "rs_1"}, {"summary", Json::array()}},
                {{"type", "message"}, {"role", "assistant"},
                    {"content", {{{"type", "output_text"}, {"text", text}}}}}}},
        {"usage", {{"input_tokens", input}, {"output_tokens", output}, {"total_tokens", input + output}}}};
}

/// The pieces of the text, and a last event that leaves it out.
http::Response stream(Json response, const std::string& text)
{
    std::string events;
    const auto add = [&](const Json& event) {
        events += "event: " + get_json_str(event, "type") + "\ndata: " + json_value_to_string(event) + "\n\n";
    };
    // Cutting by code points keeps characters of several bytes whole. A text of 45 code points
    // goes out as pieces of 20, 20 and 5, and the view then moves on by the bytes of each piece.
    for (std::string_view rest = text; !rest.empty();) {
        const std::string_view piece = first_code_points(rest, 20);
        add({{"type", "response.output_text.delta"}, {"delta", piece}});
        rest.remove_prefix(piece.size());
    }
    // The text is gone from the last event, but the usage stays, so a client must join the deltas
    // itself and take the token counts from here.
    response["output"] = Json::array();
    add({{"type", "response.completed"}, {"response", std::move(response)}});
    return http::bytes(200, "text/event-stream", std::move(events));
}

http::Response respond(AppState& state, const http::Request& request)
{
    const Json order = request.json();
    const std::string& model = get_json_str(order, "model");
    const bool is_streamed = get_json_flag(order, "stream");
    // Both refusals come before take_time and before "input" is touched, so a wrong kind of call
    // is refused whatever else the order holds.
    if (model.starts_with("deepseek-")) return refuse(500, "not implemented", "convert_request_failed");
    if (model.ends_with("-codex") && !is_streamed)
        return refuse(400, "Stream must be set to true", "bad_response_status_code");

    take_time(state, 0.4);
    // Thoughts are spent first, so a limit of 1000 leaves room for no message: the answer has
    // status 200 but is "incomplete" and holds just the reasoning. A limit of 1500 passes, and a
    // missing one counts as SIZE_MAX.
    if (order.value("max_output_tokens", SIZE_MAX) < thoughts) {
        return http::json(200,
            {{"id", "resp_1"}, {"object", "response"}, {"status", "incomplete"}, {"error", nullptr},
                {"incomplete_details", {{"reason", "max_output_tokens"}}},
                {"output", {{{"type", "reasoning"}, {"id", "rs_1"}, {"summary", Json::array()}}}}});
    }
    // Here "input" is required, and at throws without it, whereas missing instructions are read
    // through get_json_str.
    const std::string text = talk(get_json_str(order, "instructions"), order.at("input"));
    Json response = make_response(order, text);
    return is_streamed ? stream(std::move(response), text) : http::json(200, response);
}

}

std::vector<http::Route> openai_responses()
{
    return {{"POST", "/v1/responses", respond}};
}
