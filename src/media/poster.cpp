#include "media/poster.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <span>
#include <unordered_map>

#include "base/describe_failure.h"
#include "image/decode.h"
#include "media/colours.h"
#include "media/ffmpeg.h"
#include "media/tools.h"
#include "records/work_posters.h"
#include "store/digests.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

/// Where to look for a frame, in this order. A place before the input is jumped to, all others are decoded up
/// to.
struct Attempt {
    const char* seconds;
    bool before_input;
};

constexpr Attempt attempts[]
    = {{"0.35", true}, {"0.35", false}, {"1.0", false}, {"0.08", false}, {"0", false}};
/// Where a film that fades in shows something.
constexpr Attempt later_attempts[] = {{"3", true}, {"10", true}};
constexpr int darkest_visible = 40; // of 255
constexpr int max_at_once = 3; // ffmpeg uses several processors itself
constexpr const char* max_poster_bytes = "33554432";

/// One lock for each poster, so that it is made once.
class PosterLocks {
public:
    std::shared_ptr<std::mutex> get(const fs::path& poster)
    {
        const std::lock_guard lock(mutex_);
        auto& entry = entries_[poster.native()];
        if (!entry) entry = std::make_shared<std::mutex>();
        return entry;
    }

private:
    std::mutex mutex_;
    std::unordered_map<std::string, std::shared_ptr<std::mutex>> entries_;
};

struct FrameSlots {
    std::mutex mutex;
    std::condition_variable left;
    int taken = 0;
};

/// Lets a few films at a time have a frame taken; a canvas may show dozens. Throws ApiError when it is
/// cancelled before it is the film's turn.
class FrameSlot {
public:
    FrameSlot(const AppState& state, const std::function<bool()>& cancelled)
        : slots_(state.shared<FrameSlots>())
    {
        std::unique_lock lock(slots_.mutex);
        do {
            stop_if_cancelled(cancelled);
        } while (!slots_.left.wait_for(lock, 100ms, [&] { return slots_.taken < max_at_once; }));
        ++slots_.taken;
    }
    ~FrameSlot()
    {
        const std::lock_guard lock(slots_.mutex);
        --slots_.taken;
        slots_.left.notify_one();
    }
    FrameSlot(const FrameSlot&) = delete;
    FrameSlot& operator=(const FrameSlot&) = delete;

private:
    FrameSlots& slots_;
};

/// The file if it is a whole JPEG picture.
std::optional<std::string> read_poster(const fs::path& path)
{
    try {
        std::string bytes = read_file(path);
        if (!bytes.starts_with("\xFF\xD8")) return std::nullopt;
        check_image_decodes(bytes);
        return bytes;
    } catch (const InternalError&) {
        return std::nullopt;
    }
}

/// True when no more than a hundredth of the picture can be made out.
bool is_nearly_black(const std::string& jpeg)
{
    const Image picture = decode_image_for(jpeg, large_pixel_cap, 256);
    const auto pixels = picture.bytes();
    std::size_t visible = 0;
    for (std::size_t i = 0; i < pixels.size(); i += 4) {
        visible += std::max({pixels[i], pixels[i + 1], pixels[i + 2]}) > darkest_visible;
    }
    return visible * 100 <= picture.pixel_count();
}

/// Takes frames of one film.
class FrameTaker {
public:
    FrameTaker(fs::path tool, fs::path video, fs::path output, const std::function<bool()>& cancelled)
        : tool_(std::move(tool))
        , video_(std::move(video))
        , output_(std::move(output))
        , cancelled_(cancelled)
        , colours_(choose_colour_filters(tool_, video_, cancelled))
    {
    }

    /// The first one that is there.
    std::optional<std::string> take(std::span<const Attempt> places) const
    {
        for (const Attempt& place : places) {
            if (auto frame = take(place)) return frame;
        }
        return std::nullopt;
    }

private:
    std::optional<std::string> take(const Attempt& place) const
    {
        std::vector<std::string> arguments = ffmpeg_base_args();
        const auto add
            = [&](std::initializer_list<std::string> more) { arguments.insert(arguments.end(), more); };
        if (place.before_input) add({"-ss", place.seconds});
        add({"-i", video_});
        if (!place.before_input) add({"-ss", place.seconds});
        // With square pixels and the colours of JPEG. Without "-update" a "%d" in the path is taken for the
        // number of a picture.
        add({"-an", "-frames:v", "1", "-vf", colours_ + "scale=iw*sar:ih:out_color_matrix=bt601", "-q:v", "5",
            "-fs", max_poster_bytes, "-update", "1", "-y", output_});
        std::optional<std::string> frame;
        try {
            run_ffmpeg(tool_, arguments, cancelled_);
            frame = read_poster(output_);
        } catch (const ApiError&) {
            throw;
        } catch (const InternalError&) {
            // Another place may do.
        }
        std::error_code ignored;
        fs::remove(output_, ignored);
        return frame;
    }

    const fs::path tool_, video_, output_;
    const std::function<bool()>& cancelled_;
    const std::string colours_;
};

std::optional<std::string> take_poster(const FrameTaker& frames)
{
    auto first = frames.take(attempts);
    if (!first || !is_nearly_black(*first)) return first;
    for (const Attempt& place : later_attempts) {
        auto later = frames.take({&place, 1});
        if (later && !is_nearly_black(*later)) return later;
    }
    return first;
}

void keep_poster(const fs::path& path, std::string_view poster)
{
    try {
        write_file_atomically(path, poster);
    } catch (const InternalError&) {
        // It is made again next time.
    }
}

}

std::optional<std::string> extract_video_poster(
    AppState& state, const fs::path& video, MediaTools tools, const std::function<bool()>& cancelled)
{
    const std::string digest
        = describe_failure("视频无法读取", [&] { return state.shared<DigestTable>().digest(video); });
    const fs::path path = kept_frame_path(state, digest);
    const auto mutex = state.shared<PosterLocks>().get(path);
    const std::lock_guard lock(*mutex);
    if (auto poster = read_poster(path)) return poster;

    const auto tool
        = tools == MediaTools::required ? std::optional(ensure_media_tools(state)) : find_media_tools(state);
    if (!tool) return std::nullopt;
    const FrameSlot slot(state, cancelled);
    const MediaWorkDir work = create_media_work_dir(state);
    const auto poster = take_poster({*tool, video, work / "poster.jpg", cancelled});
    if (poster) keep_poster(path, *poster);
    return poster;
}
