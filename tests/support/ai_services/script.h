#pragma once

#include <list>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "http/router.h"

/// What tests have told the stand-in to answer, and what it has received. Kept in AppState::shared.
///
///   POST   /control/answers   queues {"path", "status", "headers", "json" | "text" | "base64",
///                             "delayMs", "breaksOff", "times", "isStrict"}; all are optional. It answers
///                             the next request to that path (any, without one) in place of the protocol;
///                             a strict one only what the real service would take.
///   GET    /control/requests  {"requests": [{"method", "target", "headers", "json" | "text" | "base64"
///                             | "parts": [{"name", "fileName", "contentType", "text" | "base64"}]}]}
///   GET    /control/orders    {"orders": [...]}: the same without questions (GET), and of each picture only
///                             {"picture": [width, height]}. With "?last" no more than the last one
///   GET    /control/paid      {"paid": [...]}: what the makers behind the relay have taken, in the same form
///   DELETE /control           forgets all answers and requests
class Script {
public:
    void queue(Json answer);
    /// Takes the first answer that fits; nothing when the protocol is to answer.
    std::optional<Json> take(std::string_view path);

    void record(Json request);
    Json requests();
    Json orders(bool only_last);
    void record_paid(Json order);
    Json paid();
    void forget();

private:
    std::mutex mutex_;
    std::list<Json> answers_;
    Json requests_ = Json::array();
    Json paid_ = Json::array();
};

std::vector<http::Route> control_routes();

/// What GET /control/requests tells of a request.
Json describe_request(const http::Request& request, const std::string& body);

/// The answer that a test has queued, after its delay.
http::Response play(const Json& answer);
