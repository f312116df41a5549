#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/json.h"
#include "http/client.h"
#include "providers/json_body.h"
#include "providers/route.h"

/// Calls to outside services. Every failure is an ApiError that says what became of the work, some of them
/// with a type of their own (providers/refusal.h):
///   400 "UPSTREAM_REJECTED"   refused: nothing is charged
///   502 "UPSTREAM_UNCERTAIN"  perhaps accepted: keep the work for recovery, never send it again
///   502 without a code        a query or the reading of an answer failed; after an order it is as uncertain

/// The address of a request. A version that the base ends with ("/v1", "/api/v3", "/v1beta") is not repeated
/// by the path, and takes the place of its "/v1"; a path of another version takes that of the base's.
std::string join_api_url(std::string_view base, std::string_view path);

/// The address of a request to the path that the model's settings name, else to `default_path`.
std::string route_url(const UpstreamRoute& route, std::string_view default_path);

/// Adds the headers that the route sends with every call.
void apply_route_headers(http::Call& call, const UpstreamRoute& route);

/// Sends an order as JSON and gives the reply, see read_upstream_response. `async_task` asks DashScope for
/// a task instead of the finished work.
Json post_upstream_json(
    const std::string& url, JsonBody body, const UpstreamRoute& route, bool async_task = false);

/// Sends a form and gives the reply. Throws `unanswered` when no answer comes.
Json post_upstream_form(const std::string& url, std::vector<http::FormField> fields,
    const UpstreamRoute& route, const ApiError& unanswered);

/// Asks for the state of a task. It can be asked again after every failure.
Json get_upstream_json(const std::string& url, const UpstreamRoute& route);

/// Sends a call whose answer the caller judges itself. Throws `unanswered` when no answer comes, and its own
/// errors for an answer that breaks off or passes 128 MiB, and for an order that never left. A paid answer
/// may take any time, as long as something moves.
http::Answer send_upstream(http::Call call, const ApiError& unanswered);

/// Whether the answer to an order, which follows no redirect, says for certain that nobody took it there.
bool has_moved(const http::Answer& answer);

/// The reply of a 2xx answer: its JSON, or {"events", "streamContent"} for a stream of events, whose texts
/// (`delta.content`) are joined there and stand no longer in the events. Throws for every other answer, with
/// the provider's text where it gave one, behind `refused_by` and the status.
Json read_upstream_response(
    http::Answer answer, const UpstreamRoute& route, std::string_view refused_by = "AI 接口");

/// Whoever types the address of a website, and not that of its API, gets a page for every call.
bool is_web_page(const http::Headers& headers);

/// Replaces every occurrence of the key.
std::string redact_api_key(std::string text, std::string_view key);

/// A provider's text, fit to be stored and shown: without the keys of the route, at most 500 characters.
std::string show_upstream_text(std::string text, const UpstreamRoute& route);

ApiError upstream_rejected_error(std::string message);
ApiError upstream_uncertain_error(std::string message);

/// Runs what comes before an order, such as a sign-in or uploads: whatever fails there is a refusal, since
/// nothing was ordered yet. Missing media tools keep their code, by which the page offers to install them.
template <class Work>
decltype(auto) before_order(Work&& work)
{
    try {
        return work();
    } catch (const InternalError& error) {
        const auto* const answer = dynamic_cast<const ApiError*>(&error);
        if (answer
            && (answer->code() == error_code::upstream_rejected
                || answer->code() == error_code::media_tools_required)) {
            throw;
        }
        throw upstream_rejected_error(shown_error(error).message());
    }
}
