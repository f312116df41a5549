#include "image/blur.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "base/parallel.h"
#include "image/vectors.h"

/// The blur is separable: each new row is first made as a weighted sum of whole rows, then summed along
/// itself. Where nothing changes within reach the sum is the value itself, and that is most of a mask.

namespace {

constexpr std::size_t block = 64; // columns that are looked at together

std::vector<float> make_kernel(float standard_deviation)
{
    const float taps = 2 * ((standard_deviation - 0.8f) / 0.3f + 1) + 1;
    const int count = int(std::max(taps, 3.f)) | 1;
    std::vector<float> kernel(count);
    float sum = 0;
    for (int i = 0; i < count; ++i) {
        const float distance = float(i - count / 2) / standard_deviation;
        kernel[i] = std::exp(-0.5f * distance * distance);
        sum += kernel[i];
    }
    for (float& weight : kernel) weight /= sum;
    return kernel;
}

/// Tells for every block of columns between which rows it changes.
class Changes {
public:
    explicit Changes(const GreyImage& image)
        : blocks_((image.width + block - 1) / block)
        , counts_((image.height + 1) * blocks_)
    {
        run_in_parallel(blocks_, 8, [&](std::size_t begin, std::size_t end) {
            for (std::uint32_t y = 1; y < image.height; ++y) {
                for (std::size_t i = begin; i < end; ++i) {
                    const std::size_t left = i * block,
                                      right = std::min<std::size_t>(left + block, image.width);
                    const bool changes
                        = !std::equal(image.row(y) + left, image.row(y) + right, image.row(y - 1) + left);
                    counts_[y * blocks_ + i] = counts_[(y - 1) * blocks_ + i] + changes;
                }
            }
        });
    }

    bool none(std::size_t block_number, std::uint32_t first_row, std::uint32_t last_row) const
    {
        return counts_[first_row * blocks_ + block_number] == counts_[last_row * blocks_ + block_number];
    }

private:
    std::size_t blocks_;
    std::vector<std::uint32_t> counts_; // of changes from the top down to each row
};

class Blur {
public:
    Blur(const GreyImage& image, float standard_deviation)
        : image_(image)
        , kernel_(make_kernel(standard_deviation))
        , reach_(std::uint32_t(kernel_.size() / 2))
        , changes_(image)
    {
    }

    void make_rows(std::size_t begin, std::size_t end, GreyImage& target) const
    {
        // The row continues with its edge values on both sides.
        std::vector<float> sums(image_.width + 2 * reach_);
        float* row = sums.data() + reach_;
        for (std::size_t y = begin; y < end; ++y) {
            for (std::size_t left = 0; left < image_.width; left += block) {
                sum_rows(std::uint32_t(y), left, std::min<std::size_t>(left + block, image_.width), row);
            }
            std::fill_n(sums.data(), reach_, row[0]);
            std::fill_n(row + image_.width, reach_, row[image_.width - 1]);
            sum_columns(sums, target.row(std::uint32_t(y)));
        }
    }

private:
    FOR_WIDE_PROCESSORS void sum_rows(
        std::uint32_t y, std::size_t left, std::size_t right, float* output) const
    {
        const std::uint32_t last_row = image_.height - 1;
        const std::uint32_t top = y > reach_ ? y - reach_ : 0;
        if (changes_.none(left / block, top, std::min(y + reach_, last_row))) {
            std::copy(image_.row(y) + left, image_.row(y) + right, output + left);
            return;
        }
        float sums[block] = {};
        for (std::size_t tap = 0; tap < kernel_.size(); ++tap) {
            const std::int64_t source = std::int64_t(y + tap) - reach_;
            const std::uint8_t* row
                = image_.row(std::uint32_t(std::clamp<std::int64_t>(source, 0, last_row)));
            const float weight = kernel_[tap];
            for (std::size_t i = 0; i < right - left; ++i) sums[i] += weight * row[left + i];
        }
        std::copy_n(sums, right - left, output + left);
    }

    /// `row` begins `reach_` values before the first pixel.
    FOR_WIDE_PROCESSORS void sum_columns(const std::vector<float>& row, std::uint8_t* output) const
    {
        std::size_t same_until = 0; // row[i] == row[i - 1] for all i from `same_from` + 1 to here
        std::size_t same_from = 0;
        for (std::size_t left = 0; left < image_.width; left += block) {
            const std::size_t count = std::min(block, image_.width - left);
            const std::size_t end = left + count + 2 * reach_;
            while (same_until + 1 < end) {
                ++same_until;
                if (row[same_until] != row[same_until - 1]) same_from = same_until;
            }
            if (same_from <= left) {
                std::fill_n(output + left, count, std::uint8_t(row[left] + 0.5f));
                continue;
            }
            float sums[block] = {};
            for (std::size_t tap = 0; tap < kernel_.size(); ++tap) {
                const float weight = kernel_[tap];
                for (std::size_t i = 0; i < count; ++i) sums[i] += weight * row[left + tap + i];
            }
            for (std::size_t i = 0; i < count; ++i) {
                output[left + i] = std::uint8_t(std::min(sums[i] + 0.5f, 255.f));
            }
        }
    }

    const GreyImage& image_;
    std::vector<float> kernel_;
    std::uint32_t reach_;
    Changes changes_;
};

}

void blur(GreyImage& image, float standard_deviation)
{
    if (image.values.empty()) return;
    GreyImage target(image.width, image.height);
    const Blur blur(image, standard_deviation);
    run_in_parallel(
        image.height, 4, [&](std::size_t begin, std::size_t end) { blur.make_rows(begin, end, target); });
    image = std::move(target);
}
