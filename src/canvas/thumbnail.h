#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "image/image.h"
#include "media/poster.h"
#include "store/state.h"

struct Thumbnail {
    std::shared_ptr<const std::string> webp;
    std::string digest; // SHA-256 in hexadecimal
};

/// A picture that takes long to decode has a small copy on disk, from which all smaller ones are made.
inline constexpr std::uint32_t small_copy_side = 512;

/// Stores the small copy of a canvas's picture, so that nobody has to decode a whole shoot again to show it.
void keep_small_copy(const AppState& state, const std::filesystem::path& file, const Image& small_copy);

/// A picture of a canvas, shrunk or enlarged to fit a square of `size` pixels. Finished ones stay in memory,
/// and of a large picture a small copy stays in the canvas's folder. Throws ApiError 422 "缩略图无法读取",
/// "缩略图无法生成"; InternalError for a missing file.
Thumbnail make_image_thumbnail(const AppState& state, const std::filesystem::path& file, std::uint32_t size);

/// The same of a frame of a stored video. Throws ApiError 422 "视频缩略图无法生成" and what
/// extract_video_poster throws as well.
Thumbnail make_video_thumbnail(AppState& state, const std::filesystem::path& file, std::uint32_t size,
    MediaTools tools, const std::function<bool()>& cancelled);
