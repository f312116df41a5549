#pragma once

#include <cstdint>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/descriptor.h"
#include "base/json.h"

/// Records of what is shared, "items/{id}.json". Each is replaced in one step, so reading needs no lock. What
/// other machines change at the same time is noticed by `updatedAt` only.

struct Item {
    std::string id;
    std::string title;
    std::string author;
    std::optional<std::string> publisher; // make_publisher_hash; missing in older records
    std::string updated_at;
    std::string kind; // "image", "video", "prompt" or "template"
    std::vector<std::string> tags;
    std::optional<std::string> prompt;
    std::optional<std::string> file; // names in "assets"
    std::optional<std::string> cover;
    std::uint64_t node_count = 0;
    std::optional<std::string> workflow_scope; // "group" or "canvas"
    std::optional<std::string> background;

    // What this installation may do with it. Never stored.
    bool can_edit = false;
    bool can_delete = false;
    bool legacy = false;
};

/// The same record lies under another name once it is deleted.
enum class ItemState { live, deleted };

/// Held from the read to the write by whoever changes a record. It is not the data lock, since a share that
/// hangs must not stop the rest of the program; take it after the library is opened. Kept in
/// AppState::shared.
struct ItemChanges {
    std::mutex mutex;
};

/// Throws ApiError 400 when the path leads through a link.
std::filesystem::path item_file_path(const std::filesystem::path& root, std::string_view id, ItemState state);

/// Only an older record of the author `author_name` is checked for its file's owner, who may delete it.
/// Throws ApiError: 404 for a missing record, 400 for one that is damaged or cannot be read.
Item read_item(const std::filesystem::path& root, std::string_view id, ItemState state,
    std::string_view author_name = {});

/// The same of an open file, for whoever reads many: `buffer` is the room for its text. Throws InternalError
/// as well, when it cannot be read.
Item read_item_file(
    const Descriptor& file, std::string_view id, std::string_view author_name, std::string& buffer);

/// Stores a live record and returns {"item": …} as this publisher sees it. Throws ApiError 400.
Json write_item(const std::filesystem::path& root, const Item& item, std::string_view publisher_id);

/// What the API shows of an item: with what this publisher may do, without `publisher`.
Item make_item_view(Item item, std::string_view publisher_id);

Json item_to_json(const Item& item);

/// Another one for each item, so that nobody sees which items are of one publisher.
std::string make_publisher_hash(std::string_view item_id, std::string_view publisher_id);

bool is_own_item(const Item& item, std::string_view publisher_id);

/// An own one that is no template.
bool is_editable_item(const Item& item, std::string_view publisher_id);

/// Sets `updated_at` to now, or to just after its old value when that lies ahead of the clock.
void bump_item_updated_at(Item& item);
