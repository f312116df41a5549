#include "canvas/thumbnail.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <semaphore>
#include <thread>
#include <unordered_map>

#include "base/error.h"
#include "base/hash.h"
#include "canvas/video_poster.h"
#include "image/encode.h"
#include "image/thumbnail.h"
#include "store/files.h"

namespace {

constexpr std::uint64_t max_decoded_bytes = 512u << 20;
constexpr std::size_t max_kept_bytes = 128u << 20; // a canvas full of pictures takes some 80 MB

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
std::string cache_key(const std::filesystem::path& file, std::uint32_t size)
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

Thumbnail draw(std::string_view picture, std::uint32_t size)
{
    const Image image = shrink(picture, size);
    try {
        std::string webp = encode_webp_lossless(image);
        std::string digest = sha256_hex(webp);
        return {std::make_shared<const std::string>(std::move(webp)), std::move(digest)};
    } catch (const InternalError&) {
        throw ApiError(422, "缩略图无法生成");
    }
}

/// `read` gives the bytes of the picture. It runs only when the thumbnail is not there yet.
template <class Read>
Thumbnail draw_once(ThumbnailCache& cache, const std::string& key, std::uint32_t size, const Read& read)
{
    const ThumbnailCache::Turn turn(cache);
    if (const auto known = cache.find(key)) return *known; // made while this request waited
    const Thumbnail thumbnail = draw(read(), size);
    cache.keep(key, thumbnail);
    return thumbnail;
}

}

Thumbnail make_image_thumbnail(const AppState& state, const std::filesystem::path& file, std::uint32_t size)
{
    auto& cache = state.shared<ThumbnailCache>();
    const std::string key = cache_key(file, size);
    if (const auto known = cache.find(key)) return *known;
    return draw_once(cache, key, size, [&] { return read_file(file); });
}

Thumbnail make_video_thumbnail(AppState& state, const std::filesystem::path& file, std::uint32_t size,
    MediaTools tools, const std::function<bool()>& cancelled)
{
    auto& cache = state.shared<ThumbnailCache>();
    const std::string key = cache_key(file, size);
    if (const auto known = cache.find(key)) return *known;
    const auto poster = take_video_poster(state, file, tools, cancelled);
    if (!poster) throw ApiError(422, "视频缩略图无法生成");
    return draw_once(cache, key, size, [&]() -> std::string_view { return *poster; });
}
