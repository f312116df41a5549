#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "providers/route.h"
#include "store/state.h"

struct Submission;

/// What the program knows of one provider protocol: a row of the table in protocols.cpp. The form in which a
/// film is ordered is no part of it: video.cpp goes by the id and the path.
struct ProviderProtocol {
    std::string_view id;

    /// Sends the order for one picture, after uploads where the protocol wants them, and gives the reply.
    /// Null for a protocol that makes none.
    Json (*order)(Submission& submission) = nullptr;

    /// Asks once for a task of a journal. The reply holds its results or its status. Throws ApiError.
    Json (*ask)(const AppState& state, const UpstreamRoute& route, const Json& task);

    /// Whether a reply without a result is the last word on the task. Null where only a failure ends it.
    bool (*has_ended)(std::string_view status, const Json& reply) = nullptr;

    bool is_conversation = false; // the id of an answer names the answer, no task
    bool takes_mask = false; // beside the picture; the others only see the prompt
    bool adds_margins = false; // to the picture as it is; the others fill a white frame around it
    /// Why an order asks too much of the maker's models (providers/families.h), with "{}" for the pictures
    /// that one takes. Null where the nearest size is made, or where the service decides itself.
    const char* refuses_4k = nullptr;
    const char* refuses_pictures = nullptr;
    bool is_told_task_id = false; // the order carries an id of ours, so the journal has it before
    bool gives_polling_url = false; // with each task, to be kept in the journal

    /// Relays lack the path of some protocols and sell their models in OpenAI's form. This orders them there,
    /// as relays hand it on. Null for all others.
    Json (*order_by_relay)(Submission& submission) = nullptr;

    /// Some relays answer an order to a missing path with their web page, and nobody knows whether it was
    /// paid. This asks before at which path the connection takes orders; nothing where it has none. Null
    /// where the answer to an order tells.
    std::optional<std::string> (*find_path)(const UpstreamRoute& route) = nullptr;

    const char* key_header = nullptr; // where the key does not travel as a bearer token
    const char* key_prefix = "";
    const char* own_domain
        = nullptr; // there, the key travels in `own_key_header` alone: a name in hosts.json
    const char* own_key_header = nullptr;
    const char* version_header = nullptr; // sent with every call
    const char* version = nullptr;

    std::string_view canvas_tool = {}; // what the canvas can do once a model has this protocol
};

/// The row of a protocol. An unknown one orders no pictures, and its tasks are asked for as those of most
/// video services.
const ProviderProtocol& find_provider_protocol(std::string_view id);
