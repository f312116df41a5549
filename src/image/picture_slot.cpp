#include "image/picture_slot.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "base/error.h"
#include "image/decode.h"

namespace {

constexpr std::uint64_t max_pixels = 160'000'000;

std::uint64_t count_pixels(std::string_view picture)
{
    try {
        const ImageSize size = read_image_size(picture, max_pixels);
        return std::uint64_t(size.width) * size.height;
    } catch (const InternalError&) {
        return 0; // nor will it be decoded
    }
}

/// Gives slots in the order of the requests, so that small pictures do not keep a large one waiting for ever.
class Gate {
public:
    void enter(std::uint64_t pixels)
    {
        std::unique_lock lock(mutex_);
        const std::uint64_t ticket = tickets_++;
        changed_.wait(lock, [&] {
            return ticket == admitted_
                && (slots_ == 0 || (slots_ < max_slots_ && pixels_ + pixels <= max_pixels));
        });
        ++admitted_;
        add(pixels);
    }

    void enter_at_once(std::uint64_t pixels)
    {
        const std::lock_guard lock(mutex_);
        add(pixels);
    }

    void leave(std::uint64_t pixels)
    {
        const std::lock_guard lock(mutex_);
        --slots_;
        pixels_ -= pixels;
        changed_.notify_all();
    }

private:
    void add(std::uint64_t pixels)
    {
        ++slots_;
        pixels_ += pixels;
        changed_.notify_all();
    }

    const std::uint64_t max_slots_ = std::max(1u, std::thread::hardware_concurrency());
    std::mutex mutex_;
    std::condition_variable changed_;
    std::uint64_t tickets_ = 0;
    std::uint64_t admitted_ = 0;
    std::uint64_t slots_ = 0;
    std::uint64_t pixels_ = 0;
};

Gate& gate()
{
    static Gate gate;
    return gate;
}

thread_local int held_slots = 0;

}

PictureSlot::PictureSlot(std::initializer_list<std::string_view> pictures, std::uint64_t drawn)
    : pixels_(drawn)
{
    for (const std::string_view picture : pictures) pixels_ += count_pixels(picture);
    if (held_slots++ == 0)
        gate().enter(pixels_);
    else
        gate().enter_at_once(pixels_);
}

PictureSlot::~PictureSlot()
{
    --held_slots;
    gate().leave(pixels_);
}
