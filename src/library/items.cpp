#include "library/items.h"

#include <algorithm>
#include <cerrno>
#include <chrono>

#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include "base/hash.h"
#include "base/ids.h"
#include "base/time.h"
#include "library/failures.h"
#include "library/strict_json.h"
#include "store/files.h"

namespace {

constexpr std::size_t longest_record = 65'536;
constexpr std::string_view kinds[] = {"image", "video", "prompt", "template"};

/// File systems that show whoever has mounted them as the owner of every file.
constexpr std::uint32_t ownerless_file_systems[] = {SMB_SUPER_MAGIC, SMB2_SUPER_MAGIC, CIFS_SUPER_MAGIC,
    MSDOS_SUPER_MAGIC, EXFAT_SUPER_MAGIC, FUSE_SUPER_MAGIC, V9FS_MAGIC};

bool is_file_owned_by_current_user(int file)
{
    struct statfs file_system;
    struct stat status;
    return ::fstatfs(file, &file_system) == 0 && ::fstat(file, &status) == 0
        && std::ranges::find(ownerless_file_systems, std::uint32_t(file_system.f_type))
        == std::end(ownerless_file_systems)
        && status.st_uid == ::geteuid();
}

std::string_view read_record_text(int file, std::string& buffer)
{
    buffer.resize(longest_record + 1);
    std::size_t size = 0;
    while (const ssize_t count = ::read(file, buffer.data() + size, buffer.size() - size)) {
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) throw_last_error();
        size += count;
    }
    if (size > longest_record) throw damaged_resource();
    return std::string_view(buffer).substr(0, size);
}

/// Takes the members of a record that must be there, and those that may be missing or null.
class RecordReader {
public:
    explicit RecordReader(Json record)
        : record_(std::move(record))
    {
        if (!record_.is_object()) throw damaged_resource();
    }

    std::string text(const char* key) { return take_text(member(key)); }

    std::optional<std::string> optional_text(const char* key)
    {
        const auto found = record_.find(key);
        if (found == record_.end() || found->is_null()) return std::nullopt;
        return take_text(*found);
    }

    std::vector<std::string> texts(const char* key)
    {
        Json& list = member(key);
        if (!list.is_array()) throw damaged_resource();
        std::vector<std::string> texts;
        for (Json& element : list) texts.push_back(take_text(element));
        return texts;
    }

    std::uint64_t number(const char* key)
    {
        const auto number = as_unsigned(member(key));
        if (!number) throw damaged_resource();
        return *number;
    }

private:
    Json& member(const char* key)
    {
        const auto found = record_.find(key);
        if (found == record_.end()) throw damaged_resource();
        return *found;
    }

    static std::string take_text(Json& value)
    {
        if (!value.is_string()) throw damaged_resource();
        return std::move(value.get_ref<std::string&>());
    }

    Json record_;
};

Item parse_item(std::string_view text)
{
    StrictJson json;
    try {
        json = parse_strict_json(text);
    } catch (const InternalError&) {
        throw damaged_resource();
    }
    if (json.has_repeated_keys) throw damaged_resource();
    RecordReader record(std::move(json.value));
    Item item;
    item.id = parse_uuid(record.text("id")).value_or("");
    item.title = record.text("title");
    item.author = record.text("author");
    item.publisher = record.optional_text("publisher");
    item.updated_at = record.text("updatedAt");
    item.kind = record.text("kind");
    item.tags = record.texts("tags");
    item.prompt = record.optional_text("prompt");
    item.file = record.optional_text("file");
    item.cover = record.optional_text("cover");
    item.node_count = record.number("nodeCount");
    item.workflow_scope = record.optional_text("workflowScope");
    item.background = record.optional_text("background");
    return item;
}

}

std::string item_file_name(std::string_view id, ItemState state)
{
    return std::string(id) + (state == ItemState::live ? ".json" : ".deleted");
}

Item read_item(const SharedFolder& items, std::string_view id, ItemState state, std::string_view author_name)
{
    return need_library_file([&] {
        std::string buffer;
        return read_item_file(items.open_file(item_file_name(id, state)), id, author_name, buffer);
    });
}

Item read_item_file(
    const Descriptor& file, std::string_view id, std::string_view author_name, std::string& buffer)
{
    Item item = parse_item(read_record_text(file, buffer));
    if (item.id != id || std::ranges::find(kinds, item.kind) == std::end(kinds)) throw damaged_resource();
    item.can_delete = !author_name.empty() && !item.publisher && item.author == author_name
        && is_file_owned_by_current_user(file);
    return item;
}

void add_item(const SharedFolder& items, const Item& item)
{
    items.write(item_file_name(item.id, ItemState::live), json_value_to_string(item_to_json(item)));
}

void replace_item(const SharedFolder& items, const Item& item, ItemState state)
{
    need_library_file(
        [&] { items.replace(item_file_name(item.id, state), json_value_to_string(item_to_json(item))); });
}

Item make_item_view(Item item, std::string_view publisher_id)
{
    item.can_edit = is_editable_item(item, publisher_id);
    item.can_delete = item.can_delete || is_own_item(item, publisher_id);
    item.legacy = !item.publisher;
    item.publisher.reset();
    return item;
}

Json describe_item(const Item& item, std::string_view publisher_id)
{
    return {{"item", item_to_json(make_item_view(item, publisher_id))}};
}

Json item_to_json(const Item& item)
{
    Json json{{"id", item.id}, {"title", item.title}, {"author", item.author}, {"updatedAt", item.updated_at},
        {"kind", item.kind}, {"tags", item.tags}, {"prompt", make_optional_json_string(item.prompt)},
        {"file", make_optional_json_string(item.file)}, {"cover", make_optional_json_string(item.cover)},
        {"nodeCount", item.node_count}};
    if (item.publisher) json["publisher"] = *item.publisher;
    if (item.workflow_scope) json["workflowScope"] = *item.workflow_scope;
    if (item.background) json["background"] = *item.background;
    if (item.can_edit) json["canEdit"] = true;
    if (item.can_delete) json["canDelete"] = true;
    if (item.legacy) json["legacy"] = true;
    return json;
}

std::string make_publisher_hash(std::string_view item_id, std::string_view publisher_id)
{
    return sha256_hex("shared-item:" + std::string(item_id) + ":" + std::string(publisher_id));
}

bool is_own_item(const Item& item, std::string_view publisher_id)
{
    return !publisher_id.empty() && item.publisher
        && *item.publisher == make_publisher_hash(item.id, publisher_id);
}

bool is_editable_item(const Item& item, std::string_view publisher_id)
{
    return item.kind != "template" && is_own_item(item, publisher_id);
}

void bump_item_updated_at(Item& item)
{
    std::string now = format_now_rfc3339();
    if (now <= item.updated_at) {
        const auto stored = parse_rfc3339(item.updated_at);
        if (stored) now = format_utc_rfc3339_millis(*stored + std::chrono::milliseconds(1));
    }
    item.updated_at = std::move(now);
}
