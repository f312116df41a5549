#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/json.h"
#include "nodes/speech_record.h"
#include "store/state.h"

/// What is said in a recording.
struct Transcript {
    std::string text;
    std::vector<SpeechJobRecord> parts; // to be forgotten once the text is stored
};

/// Reads a sound, and gives the order for its transcript. `body` names the sound: {"assetId", "nodeId"?,
/// "audioRevision"?}, with a node as its card plays it. A long one is written down in parts, and each is paid
/// by itself: its text stays with the canvas, so that whoever orders anew after a failure doesn't pay for it
/// again. Throws InternalError.
std::function<Transcript()> prepare_transcript(
    AppState& state, const Json& canvas, const Json& body, const std::function<bool()>& client_gone);
