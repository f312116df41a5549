#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

/// How a rectangle that is pasted into a picture goes over into it. The page fades by the same rule
/// (`pixels/feather.ts`).
class SoftEdge {
public:
    /// The sides beyond which there is something to go over into. Nothing fades towards the edge of a
    /// picture.
    struct Sides {
        bool left, top, right, bottom;
    };

    /// Fades over `reach` pixels.
    SoftEdge(std::uint32_t width, std::uint32_t height, Sides sides, double reach)
        : width_(width)
        , height_(height)
        , sides_(sides)
        , reach_(reach)
    {
    }

    /// How much of the rectangle shows at one of its pixels, from 0 to 1.
    double share(std::uint32_t x, std::uint32_t y) const
    {
        // From the middle of the pixel.
        const double distance
            = std::min({sides_.left ? x + 0.5 : far_, sides_.right ? width_ - x - 0.5 : far_,
                sides_.top ? y + 0.5 : far_, sides_.bottom ? height_ - y - 0.5 : far_});
        if (distance >= reach_) return 1;
        const double t = distance / reach_;
        return t * t * (3 - 2 * t);
    }

private:
    static constexpr double far_ = std::numeric_limits<double>::infinity();

    std::uint32_t width_, height_;
    Sides sides_;
    double reach_;
};
