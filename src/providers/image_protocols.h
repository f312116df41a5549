#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "providers/file_part.h"
#include "providers/json_body.h"
#include "providers/route.h"
#include "store/state.h"

/// What the user asked for, in the form that the protocols share.
struct SubmissionSettings {
    std::string prompt;
    std::string size_text; // "1024x1024" or "auto"
    std::string aspect_ratio; // "16:9" or "auto"
    std::string resolution; // "2K"
    bool follows_source = false; // the size is that of the edited picture, whatever the resolution says
    std::string image_quality;
    bool transparent_background = false;
};

/// One submission, as the protocols get it.
struct Submission {
    const GenerationFiles& files;
    const AppState& state;
    const UpstreamRoute& route;
    const Json& journal;
    SubmissionSettings settings;
};

// What the table in protocols.cpp names: orders, queries, and the ends of tasks.

Json order_openai_images(Submission& submission);
/// The same where the model's maker has no order_by_relay.
Json order_usual_openai_images(Submission& submission);
Json order_openai_chat_image(Submission& submission);
Json order_openai_responses_image(Submission& submission);

Json order_google_generate_content(Submission& submission);
Json order_google_interactions(Submission& submission);
Json ask_google_interactions(const AppState& state, const UpstreamRoute& route, const Json& task);
bool has_google_interaction_ended(std::string_view status, const Json& reply);

Json order_dashscope_native(Submission& submission);
Json order_dashscope_by_relay(Submission& submission);
Json order_dashscope_edit(Submission& submission);
Json order_dashscope_super_resolution(Submission& submission);
Json order_dashscope_outpaint(Submission& submission);
Json ask_dashscope(const AppState& state, const UpstreamRoute& route, const Json& task);
bool has_dashscope_ended(std::string_view status, const Json& reply);

Json order_seedream(Submission& submission);
Json order_seedream_by_relay(Submission& submission);

Json order_flux2(Submission& submission);
/// The address at which a task is asked for: the one that the provider gave with it, where the key may go
/// there, else the connection's own.
std::string resolve_flux2_polling_url(std::string_view base, const Json& task);
Json ask_flux2(const AppState& state, const UpstreamRoute& route, const Json& task);
bool has_flux2_ended(std::string_view status, const Json& reply);

Json order_minimax_image(Submission& submission);

Json order_apimart(Submission& submission);
Json ask_apimart(const AppState& state, const UpstreamRoute& route, const Json& task);

Json order_adai(Submission& submission);
/// Looks the task up in ADAI's task lists, since it has no request for a single one. Gives a reply like those
/// of other providers: {"state": "completed", "data": [{"url"}, …]}, "failed" with a "message", "running", or
/// "unlisted" for a task that the lists do not hold.
Json ask_adai(const AppState& state, const UpstreamRoute& route, const Json& task);
