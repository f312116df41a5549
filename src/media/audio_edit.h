#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "store/state.h"

/// Which edit of which sound is meant.
struct AudioEditRequest {
    std::string node_id; // the card that shows the edited sound
    std::string asset_id; // the sound
    std::optional<std::string> revision; // refuse when the edit has changed since
};

struct RenderedAudio {
    std::filesystem::path wav; // 16 bits, stereo, 44,100 Hz; kept until three newer edits of the sound
    std::string key; // the same for the same edit of the same sound
};

/// The sound as the card of the canvas shows it. It is made once. `cancelled` is true once nobody waits for
/// it any more. Throws InternalError, and ApiError when it is cancelled.
RenderedAudio render_audio_edit(AppState& state, const Json& canvas, const AudioEditRequest& edit,
    const std::function<bool()>& cancelled = {});

/// What an edit keeps of a sound, as a file that plays as the card does.
struct SoundPart {
    std::string bytes;
    std::string_view mime_type;
};

/// Without what was cut off; nothing when that is nothing. A WAV file stays one if `max_bytes` allow, all
/// else becomes AAC: compressed sounds can't be cut exactly where the card begins. Throws as
/// render_audio_edit.
std::optional<SoundPart> cut_sound(AppState& state, const Json& canvas, std::string_view asset_id,
    const Json& edit, std::uint64_t max_bytes, const std::function<bool()>& cancelled);

/// Nothing where the file doesn't tell or the media tools are missing.
std::chrono::seconds sound_length(
    const AppState& state, const std::filesystem::path& sound, const std::function<bool()>& cancelled = {});

/// A small copy of a sound for whoever writes down what is said, AAC in MP4 files: one after the other, none
/// of them much longer than `seconds`. An hour has 32 MB. Throws as render_audio_edit.
std::vector<std::string> compress_audio(AppState& state, const std::filesystem::path& sound, int seconds,
    const std::function<bool()>& cancelled = {});
