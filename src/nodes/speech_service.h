#pragma once

#include <string>

#include "http/client.h"
#include "providers/route.h"

/// Orders from the services that speak and listen. They throw as all calls do (providers/call.h); after an
/// error without a code nobody knows whether the work was done.

struct Speech {
    std::string text;
    std::string voice_id; // empty: the usual one
    double speed = 1;
};

/// The sound of a text, as MP3 or in the usual format of a relay; bare samples get the head of a WAV file. It
/// is ordered as MiniMax wants it, and from a relay that lacks MiniMax's path in the form that relays have.
std::string speak(AppState& state, const UpstreamRoute& route, const Speech& speech);

/// What is said in a recording; empty when nobody speaks.
std::string transcribe(const UpstreamRoute& route, http::FormField recording);
