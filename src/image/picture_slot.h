#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>

/// Held while large pictures are decoded and worked on, until only files are left of them. There are as many
/// slots as processors, and together they hold no more than 160 million pixels; a larger picture waits until
/// it is alone. So many requests at once do not fill the memory. Never hold one while waiting for a service.
///
/// Whoever comes to a further picture takes another slot on the same thread. That one is counted but not
/// waited for, or two threads could wait for each other.
class PictureSlot {
public:
    /// `pictures` are the files that are decoded. What cannot be read as a picture counts nothing. `drawn`
    /// are further pixels, which come from no file.
    explicit PictureSlot(std::initializer_list<std::string_view> pictures, std::uint64_t drawn = 0);
    ~PictureSlot();
    PictureSlot(const PictureSlot&) = delete;
    PictureSlot& operator=(const PictureSlot&) = delete;

private:
    std::uint64_t pixels_;
};
