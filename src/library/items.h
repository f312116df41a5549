#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/descriptor.h"
#include "base/json.h"
#include "library/folder.h"

/// Records of what is shared, in the folder "items". Each is replaced in one step, so reading needs no lock.
/// What other machines change at the same time is noticed by `updatedAt` only.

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

std::string item_file_name(std::string_view id, ItemState state);

/// Only an older record of the author `author_name` is checked for its file's owner, who may delete it.
/// Throws ApiError: 404 for a missing record, 400 for one that is damaged; InternalError when it cannot be
/// read.
Item read_item(
    const SharedFolder& items, std::string_view id, ItemState state, std::string_view author_name = {});

/// The same of an open file, for whoever reads many: `buffer` is the room for its text.
Item read_item_file(
    const Descriptor& file, std::string_view id, std::string_view author_name, std::string& buffer);

/// Stores the record of a new item. Throws InternalError.
void add_item(const SharedFolder& items, const Item& item);

/// Stores a changed record. One that has got its other name meanwhile is missing: writing it anew would leave
/// it under both. Throws ApiError 404 then, else InternalError.
void replace_item(const SharedFolder& items, const Item& item, ItemState state);

/// What the API shows of an item: with what this publisher may do, without `publisher`.
Item make_item_view(Item item, std::string_view publisher_id);

/// {"item": …} as this publisher sees it.
Json describe_item(const Item& item, std::string_view publisher_id);

Json item_to_json(const Item& item);

/// Another one for each item, so that nobody sees which items are of one publisher.
std::string make_publisher_hash(std::string_view item_id, std::string_view publisher_id);

bool is_own_item(const Item& item, std::string_view publisher_id);

/// An own one that is no template.
bool is_editable_item(const Item& item, std::string_view publisher_id);

/// Sets `updated_at` to now, or to just after its old value when that lies ahead of the clock.
void bump_item_updated_at(Item& item);
