#include "store/digests.h"

#include "base/hash.h"

std::string DigestTable::digest(const std::filesystem::path& path)
{
    std::shared_ptr<Entry> entry;
    {
        const std::lock_guard lock(mutex_);
        auto& known = entries_[path.native()];
        if (!known) known = std::make_shared<Entry>();
        entry = known;
    }
    const std::lock_guard lock(entry->mutex);
    if (!entry->digest.empty() && identify_file(path) == entry->identity) return entry->digest;
    Sha256 hash;
    entry->identity = read_file_pieces(path, [&](std::string_view piece) { hash.add(piece); });
    entry->digest = hash.finish();
    const std::lock_guard lock_files(mutex_);
    files_[entry->digest] = path;
    return entry->digest;
}

std::optional<std::filesystem::path> DigestTable::find(const std::string& wanted)
{
    std::filesystem::path path;
    {
        const std::lock_guard lock(mutex_);
        const auto known = files_.find(wanted);
        if (known == files_.end()) return std::nullopt;
        path = known->second;
    }
    // It may be gone or another one by now.
    if (!identify_file(path) || digest(path) != wanted) return std::nullopt;
    return path;
}
