#pragma once

#include <string>

#include "../order_fields.h"
#include "http/response.h"
#include "store/state.h"

/// An order as it has reached the relay.
struct RelayOrder {
    std::string path;
    std::string model;
    Json fields; // the JSON body, or the texts of a form by their names
    bool is_form = false;
    OrderFields files;
    http::Headers headers;
    std::string body;
};

/// From what describe_request gives. Throws Fault.
RelayOrder read_relay_order(const Json& request, http::Headers headers, std::string body);

/// What the relay orders from a maker, who refuses and answers as he does to anybody. What he takes is paid,
/// and GET /control/paid tells it.
http::Response ask_maker(AppState& state, const RelayOrder& order, const std::string& path, const Json& body);
/// The same with the order as the relay has got it.
http::Response hand_on(AppState& state, const RelayOrder& order);

/// What becomes of a film that has been ordered.
http::Response ask_for_film(AppState& state, const std::string& path, const http::Headers& headers);

/// What a maker has answered.
Json read_answer(const http::Response& answer);

/// A file of a form as a data URL.
std::string data_url(const OrderField& file);
