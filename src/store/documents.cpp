#include "store/documents.h"
#include "store/data_folder.h"

namespace fs = std::filesystem;

StoredDocument DocumentCache::read(const fs::path& path)
{
    if (const auto identity = identify_file(path)) {
        const std::lock_guard lock(mutex_);
        const auto known = by_path_.find(path.native());
        if (known != by_path_.end() && known->second->document.identity == *identity) {
            entries_.splice(entries_.begin(), entries_, known->second);
            return known->second->document;
        }
    }
    JsonFile file = read_json_file(path);
    return keep({path.native(),
        {std::make_shared<const Json>(std::move(file.value)),
            std::make_shared<const std::string>(std::move(file.text)), file.identity}});
}

StoredDocument DocumentCache::write(const fs::path& path, Json value)
{
    auto text = std::make_shared<const std::string>(json_value_to_string(value));
    const FileIdentity identity = write_file_atomically(path, *text);
    return keep({path.native(), {std::make_shared<const Json>(std::move(value)), std::move(text), identity}});
}

StoredDocument DocumentCache::keep(Entry entry)
{
    const StoredDocument document = entry.document;
    const std::lock_guard lock(mutex_);
    const auto drop = [&](std::list<Entry>::iterator old) {
        bytes_ -= old->document.text->size();
        by_path_.erase(old->path);
        entries_.erase(old);
    };
    if (const auto known = by_path_.find(entry.path); known != by_path_.end()) drop(known->second);
    bytes_ += entry.document.text->size();
    entries_.push_front(std::move(entry));
    by_path_.emplace(entries_.front().path, entries_.begin());
    while (bytes_ > max_bytes_) drop(std::prev(entries_.end()));
    return document;
}
