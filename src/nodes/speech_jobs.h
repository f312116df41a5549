#pragma once

#include <functional>

#include "base/json.h"
#include "store/state.h"

/// Reads the text of a node aloud or writes down what an asset says. `body` is the request: {"action",
/// "requestId", "isOrdered"?} and "nodeId" for "speech"; "assetId", "nodeId"?, "audioRevision"? for
/// "transcribe". The same request id never calls the service twice; it gets the first answer again, and
/// stores it first if that failed before. With `isOrdered` it only gets that answer. Nothing is ordered when
/// `client_gone` says so. Throws InternalError; `upstream_rejected` says that nobody works for the request.
Json run_speech_job(
    AppState& state, const Json& canvas, const Json& body, const std::function<bool()>& client_gone);
