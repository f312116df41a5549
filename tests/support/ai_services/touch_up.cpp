/*
 * Edits pictures with plain pixel arithmetic, guided by grey masks in which 255 means fully
 * marked. find_veiled and find_subject make such masks; fill_marked, draw_sun, cut_out and
 * show_marks take them and need them as large as the picture. fill_marked hands over to
 * fill_around when whole margins are marked. Pictures are changed in place, so fill_around and
 * repaint read from a copy.
 */
#include "touch_up.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <utility>
#include <vector>

#include "image/blur.h"
#include "image/draw.h"
#include "image/resample.h"

namespace {

/// The place in a row of `size` pixels that a mirror at both ends shows at `x`.
std::uint32_t mirror(std::int64_t x, std::int64_t size)
{
    // The second remainder lifts negative results into the range from 0 to 2 * size - 1. With size
    // 4, x = -1 gives 7 and then 0, x = 4 gives 3 and x = 5 gives 2, so the edge pixel appears
    // twice. The size must not be 0.
    const std::int64_t folded = ((x % (2 * size)) + 2 * size) % (2 * size);
    return std::uint32_t(std::min(folded, 2 * size - 1 - folded));
}

/// The box around the pixels that are marked, or around those that are not.
std::optional<Place> find_box(const GreyImage& mask, bool marked)
{
    // right and bottom lie one past the last hit. Without a hit left stays at the width and right
    // at 0, which the check after the loops turns into nothing.
    std::uint32_t left = mask.width, top = mask.height, right = 0, bottom = 0;
    for (std::uint32_t y = 0; y < mask.height; ++y) {
        for (std::uint32_t x = 0; x < mask.width; ++x) {
            if ((mask.row(y)[x] >= 128) != marked) continue;
            left = std::min(left, x);
            right = std::max(right, x + 1);
            top = std::min(top, y);
            bottom = y + 1;
        }
    }
    if (left >= right) return std::nullopt;
    return Place{left, top, right - left, bottom - top};
}

/// Fills a gap in a row with its two ends, each mirrored into it and fading towards the other.
void close_gap(std::uint8_t* row, std::int64_t width, std::int64_t begin, std::int64_t end)
{
    for (std::int64_t x = begin; x < end; ++x) {
        const std::int64_t left = 2 * begin - 1 - x, right = 2 * end - x;
        const bool has_left = begin > 0, has_right = end < width;
        double share = double(x - begin + 1) / double(end - begin + 1);
        // Between two ends the share follows a smooth curve: three pixels start with 0.25, 0.5 and
        // 0.75 and get about 0.16, 0.5 and 0.84. At the picture's edge the only end there is gets
        // all the weight.
        share = has_left && has_right ? share * share * (3 - 2 * share) : has_right ? 1 : 0;
        // A gap may be longer than what lies beside it; the clamp then repeats the outermost pixel
        // instead of leaving the row.
        const std::uint8_t* const from = row + std::clamp<std::int64_t>(left, 0, width - 1) * 4;
        const std::uint8_t* const to = row + std::clamp<std::int64_t>(right, 0, width - 1) * 4;
        for (int c = 0; c < 4; ++c) row[x * 4 + c] = to_byte(from[c] * (1 - share) + to[c] * share);
    }
}

/// What cannot be reached from the border without a step over an outline.
GreyImage find_enclosed(const Image& picture, int outline)
{
    const std::uint32_t width = picture.width(), height = picture.height();
    // Everything counts as enclosed until the flood from the border clears it.
    GreyImage enclosed(width, height, 255);
    std::vector<std::pair<std::uint32_t, std::uint32_t>> next;
    const auto reach = [&](std::uint32_t x, std::uint32_t y) {
        // Clearing at the first contact puts each pixel on the stack at most once, so the flood
        // ends.
        if (std::exchange(enclosed.row(y)[x], 0) != 0) next.emplace_back(x, y);
    };
    for (std::uint32_t x = 0; x < width; ++x) reach(x, 0), reach(x, height - 1);
    for (std::uint32_t y = 0; y < height; ++y) reach(0, y), reach(width - 1, y);
    while (!next.empty()) {
        const auto [x, y] = next.back();
        next.pop_back();
        const auto step = [&](std::uint32_t to_x, std::uint32_t to_y) {
            if (to_x >= width || to_y >= height) return;
            const std::uint8_t *from = picture.at(x, y), *to = picture.at(to_x, to_y);
            // Neighbours are compared with each other and not with the border, so a slow gradient
            // is crossed however far its colours drift. With an outline of 3, a change of 2 in the
            // strongest channel passes and 3 stops.
            const int change
                = std::max({std::abs(from[0] - to[0]), std::abs(from[1] - to[1]), std::abs(from[2] - to[2])});
            if (change < outline) reach(to_x, to_y);
        };
        // At column or row 0 the subtraction wraps to the largest unsigned number, which the check
        // in step turns away.
        step(x - 1, y), step(x + 1, y), step(x, y - 1), step(x, y + 1);
    }
    return enclosed;
}

double marked_share(const GreyImage& mask)
{
    // Counts full marks only, so it has to run before a blur softens the mask.
    return double(std::ranges::count(mask.values, 255)) / double(mask.values.size());
}

/// Such as the outlines of shadows.
void drop_thin_parts(GreyImage& mask)
{
    // 150 is above half of 255 and shrinks the blurred shapes until thin lines vanish; 90 is below
    // half and lets the rest grow back. The other way round, lines would be thickened first.
    for (const int threshold : {150, 90}) {
        blur(mask, 3);
        for (std::uint8_t& value : mask.values) value = value >= threshold ? 255 : 0;
    }
}

void mark_oval(GreyImage& mask)
{
    for (std::uint32_t y = 0; y < mask.height; ++y) {
        for (std::uint32_t x = 0; x < mask.width; ++x) {
            // Both axes run from -1 to 1, so the oval takes 0.66 of the width and of the height,
            // about a third of the area.
            const double from_middle = std::hypot(x * 2.0 / mask.width - 1, y * 2.0 / mask.height - 1);
            mask.row(y)[x] = from_middle < 0.66 ? 255 : 0;
        }
    }
}

}

void fill_around(Image& picture, const Place& place)
{
    // The copy keeps the source intact while the loops write over the whole picture.
    const Image part = crop(picture, place.x, place.y, place.width, place.height);
    for (std::uint32_t y = 0; y < picture.height(); ++y) {
        const std::uint8_t* const row = part.row(mirror(std::int64_t(y) - place.y, place.height));
        for (std::uint32_t x = 0; x < picture.width(); ++x) {
            // Signed numbers let columns before the place become negative. For a place at x = 10
            // with width 4, column 9 shows its first column and column 14 its last; the place
            // itself stays as it is.
            const std::uint32_t from = mirror(std::int64_t(x) - place.x, place.width);
            std::copy_n(row + std::size_t(from) * 4, 4, picture.at(x, y));
        }
    }
}

void fill_marked(Image& picture, const GreyImage& marked)
{
    const auto kept = find_box(marked, false);
    // With everything marked there is nothing to grow from, and the picture stays unchanged.
    if (!kept) return;
    // The unmarked box is smaller than the picture only when at least one outermost row or column
    // is marked throughout.
    if (kept->width < picture.width() || kept->height < picture.height()) {
        fill_around(picture, *kept);
        return;
    }
    for (std::uint32_t y = 0; y < picture.height(); ++y) {
        const std::uint8_t* const mask = marked.row(y);
        for (std::uint32_t begin = 0; begin < picture.width(); ++begin) {
            if (mask[begin] < 128) continue;
            std::uint32_t end = begin;
            while (end < picture.width() && mask[end] >= 128) ++end;
            close_gap(picture.row(y), picture.width(), begin, end);
            // The pixel at end is unmarked or past the row, so the loop's own step may skip it.
            begin = end;
        }
    }
}

GreyImage find_veiled(const Image& picture)
{
    GreyImage veiled(picture.width(), picture.height());
    for (std::size_t i = 0; i < veiled.values.size(); ++i) {
        const std::uint8_t* const pixel = picture.bytes().data() + i * 4;
        // Red must lead both other colours by more than 50: 200, 140, 100 is marked, but 200, 150,
        // 100 is not.
        if (pixel[0] > std::max(pixel[1], pixel[2]) + 50) veiled.values[i] = 255;
    }
    // With its soft edge, which would colour what grows over the place.
    blur(veiled, 2);
    for (std::uint8_t& value : veiled.values) value = value > 8 ? 255 : 0;
    return veiled;
}

void draw_sun(Image& picture, const GreyImage& marked)
{
    const auto place = find_box(marked, true);
    if (!place) return;
    // Size and centre come from the box, not from the shape of the marks: 100 by 60 pixels give a
    // radius of 21.
    const double radius = std::min(place->width, place->height) * 0.35;
    const double middle_x = place->x + place->width / 2.0, middle_y = place->y + place->height / 2.0;
    constexpr std::uint8_t red[] = {0xD1, 0x49, 0x32, 0xFF};
    for (std::uint32_t y = 0; y < picture.height(); ++y) {
        for (std::uint32_t x = 0; x < picture.width(); ++x) {
            const double distance = std::hypot(x + 0.5 - middle_x, y + 0.5 - middle_y);
            // The rim fades over one pixel: at radius 21, a distance of 20.5 is fully covered, 21
            // by half and 21.5 not at all.
            draw_pixel(picture.at(x, y), red, std::clamp(radius - distance + 0.5, 0.0, 1.0));
        }
    }
}

GreyImage find_subject(const Image& picture)
{
    // The small copy limits the work of up to six floods, and keeps the fixed blurs in proportion
    // to large pictures.
    const FittedSize size = fit_within(picture.width(), picture.height(), 320, 320);
    const Image small = resample(picture, size.width, size.height, Filter::area);
    GreyImage subject;
    // The faintest outline that still lets most of the ground be reached.
    for (int outline = 3; outline <= 8; ++outline) {
        subject = find_enclosed(small, outline);
        drop_thin_parts(subject);
        // A higher outline lets the flood cross more, so the enclosed area shrinks from try to
        // try. After 8 the last mask stands, even when this limit is not met.
        if (marked_share(subject) < 0.45) break;
    }
    // A share between 0.45 and 0.6 is still accepted here. The check must come before the blur
    // below, as marked_share ignores softened pixels.
    if (marked_share(subject) < 0.01 || marked_share(subject) > 0.6) mark_oval(subject);
    blur(subject, 1);

    // Opaque, as what cannot be seen has no colour once it is scaled.
    Image alpha(size.width, size.height, 0x000000ff);
    // The mask travels in the red channel, as resample works on an Image.
    for (std::size_t i = 0; i < subject.values.size(); ++i) alpha.bytes()[i * 4] = subject.values[i];
    alpha = resample(alpha, picture.width(), picture.height(), Filter::triangle);
    GreyImage result(picture.width(), picture.height());
    for (std::size_t i = 0; i < result.values.size(); ++i) result.values[i] = alpha.bytes()[i * 4];
    return result;
}

void cut_out(Image& picture, const GreyImage& marked)
{
    for (std::uint32_t y = 0; y < picture.height(); ++y) {
        // The old alpha is replaced, not multiplied, so a transparent pixel becomes visible where
        // it is marked. The colours stay, even under full transparency.
        for (std::uint32_t x = 0; x < picture.width(); ++x) picture.at(x, y)[3] = marked.row(y)[x];
    }
}

void show_marks(Image& picture, const GreyImage& marked)
{
    for (std::uint32_t y = 0; y < picture.height(); ++y) {
        for (std::uint32_t x = 0; x < picture.width(); ++x) {
            // Soft marks come out as grey, not as black or white.
            std::fill_n(picture.at(x, y), 3, marked.row(y)[x]);
            picture.at(x, y)[3] = 255;
        }
    }
}

void repaint(Image& picture)
{
    // The row above has already been repainted when it is needed, so reading from the picture
    // itself would add up tint and grain from row to row.
    const Image source = picture.copy();
    // The fixed start makes the result the same for the same picture.
    std::uint32_t random = 1;
    for (std::uint32_t y = 0; y < picture.height(); ++y) {
        const std::uint8_t* const from = source.row(std::max(y, 1u) - 1);
        for (std::uint32_t x = 0; x < picture.width(); ++x) {
            const std::uint8_t *const left = from + std::size_t(std::max(x, 2u) - 2) * 4,
                                      *const right = from + std::size_t(std::max(x, 1u) - 1) * 4;
            std::uint8_t* const pixel = picture.at(x, y);
            random = random * 1664525 + 1013904223;
            // The two highest bits give 0 to 3, hence a grain from -2 to 1, shared by the three
            // colours of a pixel.
            const int grain = int(random >> 30) - 2;
            constexpr int tint[] = {5, 1, -3, 0};
            for (int c = 0; c < 4; ++c) {
                // The mean of the pixels one and two columns to the left makes the shift of one
                // and a half. 100 and 103 give 102, and red then ends between 105 and 108; alpha
                // gets neither tint nor grain.
                const int mean = (left[c] + right[c] + 1) / 2;
                pixel[c] = std::uint8_t(c == 3 ? mean : std::clamp(mean + tint[c] + grain, 0, 255));
            }
        }
    }
}
