#include "retouch/selection_paths.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include "base/error.h"
#include "base/parallel.h"

namespace {

constexpr std::size_t max_paths = 100;
constexpr std::size_t max_points = 3000;
constexpr double largest_brush = 500;

struct Point {
    double x, y;
};

struct Path {
    std::vector<Point> points;
    std::uint8_t value;
    double radius;
    bool is_polygon;
};

Point parse_selection_point(const Json& point)
{
    const auto coordinate = [&](const char* key) {
        const Json& value = get_json_member(point, key);
        const double number = value.is_number() ? value.get<double>() : -1;
        if (!std::isfinite(number) || number < 0) throw InternalError("选区坐标无效");
        return number;
    };
    const double x = coordinate("x");
    return {x, coordinate("y")};
}

Path parse_path(const Json& value)
{
    const Json& points = get_json_member(value, "points");
    if (!points.is_array() || points.empty() || points.size() > max_points) {
        throw InternalError("选区路径无效");
    }
    Path path;
    for (const Json& point : points) path.points.push_back(parse_selection_point(point));
    const Json& size = get_json_member(value, "size");
    path.value = get_json_str(value, "mode") == "subtract" ? 0 : 255;
    path.radius = std::clamp(size.is_number() ? size.get<double>() : 1.0, 1.0, largest_brush) / 2;
    path.is_polygon = get_json_str(value, "shape") == "polygon" && path.points.size() >= 3;
    return path;
}

/// Rows of the mask, from `top` up to `bottom`. The centre of row y lies at y + 0.5.
struct Band {
    SelectionMask& mask;
    std::uint32_t top, bottom;

    /// False when the coordinates from `low` to `high` miss the band.
    bool meets(double low, double high) const { return low <= bottom && high >= top; }
};

/// The number of columns whose centre lies left of `x`.
std::uint32_t columns_before(double x, std::uint32_t width)
{
    const double count = std::ceil(x - 0.5);
    return count > 0 ? std::uint32_t(std::min(count, double(width))) : 0; // 0 for NaN too
}

/// A pixel is inside when an odd number of edges crosses its row to the right of it. So every crossing
/// flips all pixels before it: the last of them is marked, and the marks are summed up from the right.
class PolygonRow {
public:
    explicit PolygonRow(std::uint32_t width)
        : width_(width)
        , marks_(width / 64 + 1)
    {
    }

    void cross(double x)
    {
        if (const std::uint32_t count = columns_before(x, width_)) {
            marks_[(count - 1) / 64] ^= 1ull << (count - 1) % 64;
        }
    }

    /// Paints the row and forgets the crossings.
    void paint(std::uint8_t* row, std::uint8_t value)
    {
        std::uint64_t from_the_right = 0; // all ones when the number so far is odd
        for (std::size_t word = marks_.size(); word-- > 0;) {
            std::uint64_t inside = marks_[word];
            marks_[word] = 0;
            for (int shift = 1; shift < 64; shift *= 2) inside ^= inside >> shift;
            inside ^= from_the_right;
            from_the_right = 0 - (inside & 1);
            for (int begin = 0; inside != 0;) {
                const int skipped = std::countr_zero(inside);
                inside >>= skipped;
                const int count = std::countr_one(inside);
                begin += skipped;
                std::memset(row + word * 64 + begin, value, count);
                begin += count;
                inside = count < 64 ? inside >> count : 0;
            }
        }
    }

private:
    std::uint32_t width_;
    std::vector<std::uint64_t> marks_;
};

void paint_polygon(const Path& path, const Band& band)
{
    struct Edge {
        Point a, b;
    };
    std::vector<Edge> edges;
    Point previous = path.points.back();
    for (const Point& point : path.points) {
        if (band.meets(std::min(previous.y, point.y), std::max(previous.y, point.y))) {
            edges.push_back({previous, point});
        }
        previous = point;
    }
    if (edges.empty()) return;

    PolygonRow row(band.mask.width);
    for (std::uint32_t y = band.top; y < band.bottom; ++y) {
        const double centre = y + 0.5;
        for (const auto& [a, b] : edges) {
            if ((centre < a.y) != (centre < b.y)) row.cross((centre - b.y) * (a.x - b.x) / (a.y - b.y) + b.x);
        }
        row.paint(band.mask.row(y), path.value);
    }
}

double point_segment_distance(double x, double y, Point a, Point b)
{
    const double dx = b.x - a.x, dy = b.y - a.y;
    const double length = dx * dx + dy * dy;
    const double t = length == 0 ? 0 : std::clamp(((x - a.x) * dx + (y - a.y) * dy) / length, 0.0, 1.0);
    const double across = x - a.x - dx * t, along = y - a.y - dy * t;
    return std::sqrt(across * across + along * along);
}

/// One segment of a stroke: everything within the radius. On each row that is one run of pixels. Its ends are
/// worked out from the shape's outline (two half circles and two straight sides), then settled by the
/// distance itself.
class Segment {
public:
    Segment(Point a, Point b, double radius)
        : a_(a)
        , b_(b)
        , radius_(radius)
    {
        const double length = std::hypot(b.x - a.x, b.y - a.y);
        if (length > 0) side_ = {(a.y - b.y) / length * radius, (b.x - a.x) / length * radius};
    }

    void paint(const Band& band, std::uint8_t value) const
    {
        const double low = std::min(a_.y, b_.y) - radius_, high = std::max(a_.y, b_.y) + radius_;
        if (!band.meets(low, high)) return;
        const auto first = std::max(band.top, std::uint32_t(std::max(low - 1, 0.0)));
        const auto last = std::min(band.bottom, std::uint32_t(std::min(high + 1, double(band.bottom))));
        for (std::uint32_t y = first; y < last; ++y) {
            paint_row(band.mask.row(y), y + 0.5, band.mask.width, value);
        }
    }

private:
    void paint_row(std::uint8_t* row, double y, std::uint32_t width, std::uint8_t value) const
    {
        constexpr double slack = 1e-6; // far more than the error of the outline, far less than a pixel
        double left = std::numeric_limits<double>::infinity(), right = -left;
        const auto include = [&](double low, double high) {
            left = std::min(left, low);
            right = std::max(right, high);
        };
        for (const Point& end : {a_, b_}) {
            const double rise = std::abs(y - end.y);
            if (rise > radius_ + slack) continue;
            const double half = std::sqrt(std::max(radius_ * radius_ - rise * rise, 0.0));
            include(end.x - half, end.x + half);
        }
        for (const double sign : {-1.0, 1.0}) {
            const double from = a_.y + sign * side_.y, to = b_.y + sign * side_.y;
            if ((y < from) == (y < to)) continue;
            const double x = a_.x + sign * side_.x + (y - from) / (to - from) * (b_.x - a_.x);
            include(x, x);
        }

        std::uint32_t begin = columns_before(left - slack, width);
        std::uint32_t end = columns_before(right + slack, width);
        while (begin < end && !covers(begin, y)) ++begin;
        while (begin < end && !covers(end - 1, y)) --end;
        if (begin < end) std::memset(row + begin, value, end - begin);
    }

    bool covers(std::uint32_t column, double y) const
    {
        return point_segment_distance(column + 0.5, y, a_, b_) <= radius_;
    }

    Point a_, b_;
    double radius_;
    Point side_{0, 0}; // from the middle line to one straight side
};

void paint_stroke(const Path& path, const Band& band)
{
    const std::vector<Point>& points = path.points;
    if (points.size() == 1) Segment(points[0], points[0], path.radius).paint(band, path.value);
    for (std::size_t i = 1; i < points.size(); ++i) {
        Segment(points[i - 1], points[i], path.radius).paint(band, path.value);
    }
}

}

void paint_mask_paths(const Json& values, SelectionMask& mask)
{
    if (!values.is_array()) return;
    if (values.size() > max_paths) throw InternalError("选区路径过多");
    std::vector<Path> paths;
    for (const Json& value : values) paths.push_back(parse_path(value));
    if (paths.empty()) return;
    run_in_parallel(mask.height, 16, [&](std::size_t begin, std::size_t end) {
        const Band band{mask, std::uint32_t(begin), std::uint32_t(end)};
        for (const Path& path : paths) (path.is_polygon ? paint_polygon : paint_stroke)(path, band);
    });
}
