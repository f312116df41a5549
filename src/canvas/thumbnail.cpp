#include "canvas/thumbnail.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>
#include <semaphore>
#include <thread>
#include <unordered_map>

#include "base/error.h"
#include "base/hash.h"
#include "canvas/video_poster.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/thumbnail.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t max_decoded_bytes = 512u << 20;
constexpr std::size_t max_kept_bytes = 128u << 20; // a canvas full of pictures takes some 80 MB

constexpr std::uintmax_t least_bytes_for_copy = 1u << 20;
constexpr std::uintmax_t least_room_for_copy = 1u << 30;

class ThumbnailCache {
public:
    /// Held while a file is in memory: a page asks for hundreds of thumbnails at once.
    class Turn {
    public:
        explicit Turn(ThumbnailCache& cache)
            : cache_(cache)
        {
            cache_.turns_.acquire();
        }
        ~Turn() { cache_.turns_.release(); }
        Turn(const Turn&) = delete;
        Turn& operator=(const Turn&) = delete;

    private:
        ThumbnailCache& cache_;
    };

    std::optional<Thumbnail> find(const std::string& key)
    {
        const std::lock_guard lock(mutex_);
        const auto entry = entries_.find(key);
        if (entry == entries_.end()) return std::nullopt;
        entry->second.last_use = ++uses_;
        return entry->second.thumbnail;
    }

    void keep(const std::string& key, const Thumbnail& thumbnail)
    {
        const std::lock_guard lock(mutex_);
        if (!entries_.try_emplace(key, Entry{thumbnail, ++uses_}).second) return;
        bytes_ += thumbnail.webp->size();
        while (bytes_ > max_kept_bytes) {
            const auto oldest = std::ranges::min_element(
                entries_, {}, [](const auto& entry) { return entry.second.last_use; });
            bytes_ -= oldest->second.thumbnail.webp->size();
            entries_.erase(oldest);
        }
    }

private:
    struct Entry {
        Thumbnail thumbnail;
        std::uint64_t last_use;
    };

    std::counting_semaphore<> turns_{std::max(1u, std::thread::hardware_concurrency())};

    std::mutex mutex_;
    std::unordered_map<std::string, Entry> entries_;
    std::size_t bytes_ = 0;
    std::uint64_t uses_ = 0;
};

/// Names one state of a file, so that a changed file gets a new thumbnail.
std::string cache_key(const fs::path& file, std::uint32_t size)
{
    const FileIdentity identity = identify_file(file).value_or(FileIdentity());
    std::string key = file.native();
    for (const std::uint64_t number : {identity.device, identity.inode, identity.size,
             std::uint64_t(identity.changed_ns), std::uint64_t(size)}) {
        key += '\n' + std::to_string(number);
    }
    return key;
}

Image shrink(std::string_view picture, std::uint32_t size)
{
    try {
        return draw_thumbnail(picture, max_decoded_bytes / 4, size);
    } catch (const InternalError&) {
        throw ApiError(422, "缩略图无法读取");
    }
}

std::string draw(std::string_view picture, std::uint32_t size)
{
    const Image image = shrink(picture, size);
    try {
        return encode_webp_lossless(image);
    } catch (const InternalError&) {
        throw ApiError(422, "缩略图无法生成");
    }
}

/// `make` gives the WebP file. It runs only when the thumbnail is not there yet.
template <class Make>
Thumbnail draw_once(ThumbnailCache& cache, const std::string& key, const Make& make)
{
    const ThumbnailCache::Turn turn(cache);
    if (const auto known = cache.find(key)) return *known; // made while this request waited
    std::string webp = make();
    std::string digest = sha256_hex(webp);
    const Thumbnail thumbnail{std::make_shared<const std::string>(std::move(webp)), std::move(digest)};
    cache.keep(key, thumbnail);
    return thumbnail;
}

/// Where the small copy of a canvas's picture lies; empty for works, and for a picture that is quickly
/// decoded.
fs::path small_copy_path(const fs::path& file)
{
    const fs::path folder = file.parent_path();
    if (folder.filename() != "assets") return {};
    std::error_code failure;
    const std::uintmax_t bytes = fs::file_size(file, failure);
    if (failure || bytes < least_bytes_for_copy) return {};
    return folder.parent_path() / "thumbnails" / file.stem().concat(".webp");
}

/// Without its place on disk it is as good for now.
void try_to_keep(const AppState& state, const fs::path& copy, std::string_view webp)
{
    std::error_code failure;
    if (fs::space(state.data_root, failure).available < least_room_for_copy || failure) return;
    try {
        StagedFile(copy, std::array{webp}, Flush::later).commit();
    } catch (const InternalError&) {
        return;
    }
}

/// The small copy of a picture, made when it is missing.
std::string take_small_copy(const AppState& state, const fs::path& file, const fs::path& copy)
{
    try {
        std::string kept = read_file(copy);
        check_image_decodes(kept); // a power cut may have left a part
        return kept;
    } catch (const InternalError&) {
        std::string made = draw(read_file(file), small_copy_side);
        try_to_keep(state, copy, made);
        return made;
    }
}

}

void keep_small_copy(const AppState& state, const fs::path& file, const Image& small_copy)
{
    const fs::path path = small_copy_path(file);
    if (!path.empty()) try_to_keep(state, path, encode_webp_lossless(small_copy));
}

Thumbnail make_image_thumbnail(const AppState& state, const fs::path& file, std::uint32_t size)
{
    auto& cache = state.shared<ThumbnailCache>();
    const std::string key = cache_key(file, size);
    if (const auto known = cache.find(key)) return *known;
    return draw_once(cache, key, [&] {
        const fs::path copy = size > small_copy_side ? fs::path() : small_copy_path(file);
        if (copy.empty()) return draw(read_file(file), size);
        std::string small = take_small_copy(state, file, copy);
        return size == small_copy_side ? small : draw(small, size);
    });
}

Thumbnail make_video_thumbnail(AppState& state, const fs::path& file, std::uint32_t size, MediaTools tools,
    const std::function<bool()>& cancelled)
{
    auto& cache = state.shared<ThumbnailCache>();
    const std::string key = cache_key(file, size);
    if (const auto known = cache.find(key)) return *known;
    const auto poster = take_video_poster(state, file, tools, cancelled);
    if (!poster) throw ApiError(422, "视频缩略图无法生成");
    return draw_once(cache, key, [&] { return draw(*poster, size); });
}
