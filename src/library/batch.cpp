/*
 * Tags, deletes or restores several items of the shared library in one request. The request is
 * read and checked as a whole before the library is opened, so a fault in it changes nothing. Then
 * each entry runs by itself, and run_entry turns an ApiError into a result, so that one refused
 * item does not stop the rest. An item is changed only if it still has the date the client last
 * saw.
 */
#include <algorithm>
#include <set>

#include "base/ids.h"
#include "http/json_text.h"
#include "library/failures.h"
#include "library/handlers.h"
#include "library/items.h"
#include "library/place.h"
#include "library/strict_json.h"
#include "library/texts.h"

namespace {

constexpr std::size_t max_entries = 100;

struct BatchEntry {
    std::string id;
    std::string updated_at; // as the client has last seen it
};

struct BatchRequest {
    std::string action; // "addTags", "removeTags", "delete" or "restore"
    std::vector<BatchEntry> entries;
    std::vector<std::string> tags;

    bool is_about_tags() const { return action == "addTags" || action == "removeTags"; }
};

/// The reason why one item stays as it is, with its code.
ApiError refusal(std::string_view code, const char* reason)
{
    // Returned and not thrown, so that move_item can prepare one and throw it from two places.
    return {400, reason, code};
}

const Json& require(const Json& object, const char* key, bool (Json::*has_type)() const)
{
    const Json& member = get_json_member(object, key);
    // has_type points to one of the type tests of Json, such as is_string, and is called on the
    // member found.
    if (!(member.*has_type)()) throw http::Refusal{422, "Invalid `" + std::string(key) + "`"};
    return member;
}

BatchEntry read_entry(const Json& entry)
{
    const auto id = parse_uuid(require(entry, "id", &Json::is_string).get<std::string>());
    if (!id) throw http::Refusal{422, "`id` is no UUID"};
    // Keeps the id as parse_uuid returns it, not as it was sent, so check_batch compares ids in
    // that form.
    return {*id, require(entry, "updatedAt", &Json::is_string)};
}

BatchRequest read_batch_request(const http::Request& request)
{
    StrictJson body;
    try {
        body = parse_strict_json(http::json_text(request));
    } catch (const InternalError& error) {
        // Text that is no JSON gives 400, while JSON of the wrong shape gives 422 further down.
        throw http::Refusal{400, error.full_text()};
    }
    if (body.has_repeated_keys) throw http::Refusal{422, "A key is there twice"};

    BatchRequest batch;
    batch.action = require(body.value, "action", &Json::is_string);
    if (!batch.is_about_tags() && batch.action != "delete" && batch.action != "restore") {
        throw http::Refusal{422, "Unknown `action`"};
    }
    for (const Json& entry : require(body.value, "items", &Json::is_array)) {
        batch.entries.push_back(read_entry(entry));
    }
    // Optional at this point; check_batch insists on tags for the two tag actions only.
    if (body.value.contains("tags")) {
        for (const Json& tag : require(body.value, "tags", &Json::is_array)) {
            if (!tag.is_string()) throw http::Refusal{422, "Invalid `tags`"};
            batch.tags.push_back(tag);
        }
    }
    return batch;
}

void check_batch(BatchRequest& batch)
{
    std::set<std::string_view> ids;
    for (const BatchEntry& entry : batch.entries) ids.insert(entry.id);
    // The set drops repeated ids, so a smaller set gives them away: three entries with two
    // different ids make 2 against 3 and are refused.
    if (ids.empty() || ids.size() != batch.entries.size() || ids.size() > max_entries) {
        throw bad_request_error("请选择 1 至 100 个不同的资源");
    }
    if (!batch.is_about_tags()) return;
    if (batch.tags.empty() || batch.tags.size() > max_tags) {
        throw bad_request_error("请输入 1 至 12 个标签");
    }
    // The checked text replaces the one sent, so that tags are later compared in the form
    // check_share_text returns.
    for (std::string& tag : batch.tags) tag = std::string(check_share_text(tag, longest_tag));
}

void add_missing(const std::vector<std::string>& tags, std::vector<std::string>& list)
{
    for (const std::string& tag : tags) {
        if (std::ranges::find(list, tag) == list.end()) list.push_back(tag);
    }
}

std::vector<std::string> change_tags(const Item& item, const BatchRequest& batch)
{
    std::vector<std::string> tags;
    // The item's own tags come first and keep their order: a, b with b, c added gives a, b, c.
    if (batch.action == "addTags") {
        add_missing(item.tags, tags); // each once
        add_missing(batch.tags, tags);
    } else {
        std::ranges::copy_if(item.tags, std::back_inserter(tags),
            [&](const std::string& tag) { return std::ranges::find(batch.tags, tag) == batch.tags.end(); });
    }
    return tags;
}

void tag_item(const SharedFolder& items, Item item, const BatchRequest& batch)
{
    std::vector<std::string> tags = change_tags(item, batch);
    // Counts what the item would have afterwards, so an item with 11 tags refuses two new ones but
    // takes one that it has already and one new.
    if (tags.size() > max_tags) throw refusal("tagLimit", "每项最多 12 个标签");
    // Nothing is written then, and the date stays, so what other clients have seen remains
    // current. The entry still counts as done.
    if (tags == item.tags) return;
    item.tags = std::move(tags);
    bump_item_updated_at(item);
    replace_item(items, item, ItemState::live);
}

/// Machines that change an item at once may leave it under both names, where the file system cannot tell
/// them. The record at the other name is an old state of it then.
bool is_old_state(const SharedFolder& items, const Item& item, ItemState state)
{
    try {
        // The same publisher under the same id is taken as proof. A record that cannot be read
        // counts as foreign, so move_item will not overwrite it.
        return read_item(items, item.id, state).publisher == item.publisher;
    } catch (const ApiError&) {
        return false;
    }
}

/// Deletes or restores.
void move_item(const SharedFolder& items, Item item, ItemState from)
{
    const ApiError target_exists = refusal("changed", "目标位置已有同名记录，未覆盖");
    const ItemState to = from == ItemState::live ? ItemState::deleted : ItemState::live;
    const std::string source = item_file_name(item.id, from), target = item_file_name(item.id, to);
    const bool is_taken = items.size_of(target).has_value();
    if (is_taken && !is_old_state(items, item, to)) throw target_exists;
    bump_item_updated_at(item);
    item.can_delete = false;
    // The new date is written under the old name before the rename. If the rename fails, the item
    // stays in its former state, though with the new date.
    replace_item(items, item, from);
    try {
        // Overwriting is reserved for a target found to be an old state. Otherwise a plain rename
        // is used, and a target that appeared after the check ends in file_exists below.
        need_library_file(
            [&] { is_taken ? items.rename_over(source, target) : items.rename(source, target); });
    } catch (const InternalError& error) {
        if (error.code() == std::errc::file_exists) throw target_exists;
        throw;
    }
}

void change_item(const SharedFolder& items, const LibraryContext& library, const BatchRequest& batch,
    const BatchEntry& entry)
{
    // Only restoring looks among the deleted items; the other actions expect a live one.
    const ItemState state = batch.action == "restore" ? ItemState::deleted : ItemState::live;
    Item item = read_item(items, entry.id, state, library.author_name);
    if (batch.is_about_tags()) {
        if (!is_editable_item(item, library.publisher_id)) {
            throw refusal("forbidden", "只能整理本机发布的素材和提示词");
        }
    } else if (!item.can_delete && !is_own_item(item, library.publisher_id)) {
        throw refusal("forbidden", "无法验证该资源的发布身份");
    }
    // Tested for equality, not for which is newer, so any change since the client's last look
    // refuses the entry.
    if (item.updated_at != entry.updated_at) throw refusal("changed", "资源已更新，请重新选择");
    if (batch.is_about_tags())
        tag_item(items, std::move(item), batch);
    else
        move_item(items, std::move(item), state);
}

/// Each entry is a step of its own: when the share hangs, it is known what became of those before.
Json run_entry(const LibraryContext& library, const BatchRequest& batch, const BatchEntry& entry)
{
    try {
        // Captures by value, so the step has its own copies of the library, batch and entry and
        // does not depend on this call's variables.
        library.change(
            [=](const SharedFolder& folder) { change_item(folder.below("items"), library, batch, entry); });
        return {{"id", entry.id}, {"ok", true}};
    } catch (const ApiError& error) {
        // A code given by the refusal wins; without one, status 404 becomes "missing" and the
        // others "unavailable". Exceptions other than ApiError are not caught here and end the
        // whole batch.
        const std::string_view code = !error.code().empty() ? error.code()
            : error.status() == 404                         ? "missing"
                                                            : "unavailable";
        return {{"id", entry.id}, {"ok", false}, {"code", code}, {"reason", error.message()}};
    }
}

}

http::Response run_batch_action(AppState& state, const http::Request& request)
{
    BatchRequest batch = read_batch_request(request);
    check_batch(batch);
    const LibraryContext library = open_shared_library(state);

    Json results = Json::array();
    for (const BatchEntry& entry : batch.entries) results.push_back(run_entry(library, batch, entry));
    return http::json(200, {{"results", std::move(results)}});
}
