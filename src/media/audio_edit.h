#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "store/state.h"

/// Which edit of which sound is meant.
struct AudioEditRequest {
    std::string node_id; // the node that edits
    std::string asset_id; // the sound
    std::optional<std::string> revision; // refuse when the edit has changed since
};

struct RenderedAudio {
    std::string wav;
    std::string key; // the same for the same edit
};

/// The sound as the node of the canvas edits it. Throws CodedApiError.
RenderedAudio render_audio_edit(AppState& state, const Json& canvas, const AudioEditRequest& edit);
