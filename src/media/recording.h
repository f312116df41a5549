#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "store/state.h"

/// Films and sounds as recorders, browsers and phones write them.

/// The file in a form in which players know its length and can jump: for an MP4 in fragments and for a WebM
/// that names no duration. Nothing is encoded anew. Nothing for every other file, and where it cannot be
/// done.
std::optional<std::string> repack_recording(const AppState& state, std::string_view bytes);

/// Whether that does anything to a file which begins like this. So many bytes tell.
bool needs_repacking(std::string_view beginning);
inline constexpr std::uint64_t recording_head = 1 << 20;

/// "audio/webm" or "audio/mp4" for a WebM or MP4 film that holds sounds and no picture: recorders name these
/// like films. Any other file has the type that it came with.
std::string_view type_of_recording(std::string_view bytes, std::string_view mime_type);

/// Blanks what an MP4 or MOV file tells about its making, such as the place. Everything else stays where it
/// is.
void hide_origin(std::string& film);
