#pragma once

#include <filesystem>
#include <functional>
#include <string>

/// The filters of ffmpeg, each with a comma behind it, that give a film the colours of pictures and usual
/// films. Phones film in HDR, which looks grey without them. Empty for all other films. `cancelled` as in
/// run_ffmpeg. Throws InternalError.
std::string choose_colour_filters(const std::filesystem::path& tool, const std::filesystem::path& film,
    const std::function<bool()>& cancelled = {});
