#pragma once

#include "http/request.h"
#include "http/response.h"
#include "store/state.h"

/// One turn of the conversation with the canvas assistant: {"reply"}. With `workflow` the reply is the text
/// of a plan for the canvas, see parse_workflow_reply, which the page carries out.
http::Response handle_assistant_turn(AppState& state, const http::Request& request);
