#pragma once

#include <string>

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
    std::string image_quality;
    bool transparent_background = false;
};

/// One submission, as the builders of the protocols get it.
struct Submission {
    GenerationFiles& files;
    const AppState& state;
    const UpstreamRoute& route;
    const Json& journal;
    SubmissionSettings settings;
};

/// One builder for each protocol: checks the provider's limits, sends the order (after uploads, where the
/// protocol wants them) and gives the reply.
using SubmissionBuilder = Json (*)(Submission&);

Json build_openai_images_request(Submission& submission);
Json build_openai_chat_image_request(Submission& submission);
Json build_openai_responses_image_request(Submission& submission);
Json build_google_generate_content_request(Submission& submission);
Json build_google_interactions_request(Submission& submission);
Json build_dashscope_native_request(Submission& submission);
Json build_dashscope_edit_request(Submission& submission);
Json build_dashscope_outpaint_request(Submission& submission);
Json build_seedream_request(Submission& submission);
Json build_flux2_request(Submission& submission);
Json build_minimax_image_request(Submission& submission);
Json build_apimart_request(Submission& submission);
Json build_adai_request(Submission& submission);
