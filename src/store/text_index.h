#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

constexpr std::uint32_t row_is_gone = UINT32_MAX;

/// Finds the rows of a list by one of their texts. Rows without that text are not in it. Takes 16 bytes a
/// row, and copying it is copying these.
template <class Row, std::string_view Row::* text>
class TextIndex {
public:
    /// Takes in the rows from `first` on, which are new at the end of the list.
    void add(const std::vector<Row>& rows, std::size_t first)
    {
        const auto known = static_cast<std::ptrdiff_t>(entries_.size());
        for (std::size_t i = first; i < rows.size(); ++i) {
            if (!(rows[i].*text).empty()) entries_.push_back({hash(rows[i].*text), std::uint32_t(i)});
        }
        std::sort(entries_.begin() + known, entries_.end());
        std::inplace_merge(entries_.begin(), entries_.begin() + known, entries_.end());
    }

    /// In the order of the list.
    std::vector<const Row*> find(const std::vector<Row>& rows, std::string_view wanted) const
    {
        std::vector<const Row*> found;
        const auto same = std::ranges::equal_range(entries_, hash(wanted), {}, &Entry::hash);
        for (const Entry& entry : same) {
            if (rows[entry.row].*text == wanted) found.push_back(&rows[entry.row]);
        }
        return found;
    }

    /// Rows were taken out of the list: `places` tells where each is now, or row_is_gone.
    void move_rows(const std::vector<std::uint32_t>& places)
    {
        for (Entry& entry : entries_) entry.row = places[entry.row];
        std::erase_if(entries_, [](const Entry& entry) { return entry.row == row_is_gone; });
    }

private:
    struct Entry {
        std::size_t hash;
        std::uint32_t row;
        auto operator<=>(const Entry&) const = default;
    };

    static std::size_t hash(std::string_view value) { return std::hash<std::string_view>()(value); }

    std::vector<Entry> entries_; // in order
};
