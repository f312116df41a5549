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
    return entry->digest;
}
