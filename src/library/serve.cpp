#include <chrono>
#include <optional>

#include <sys/stat.h>

#include "base/descriptor.h"
#include "http/ranges.h"
#include "library/failures.h"
#include "library/handlers.h"
#include "library/place.h"
#include "library/store.h"

namespace {

struct AskedFile {
    const char* folder;
    std::string name;
    std::string type;
};

AskedFile find_asked_file(const std::string& hash, const http::Request& request)
{
    if (request.query("thumb") == "1") return {"thumbs", hash + ".webp", "image/webp"};
    const auto extension = request.query("ext");
    if (!extension) throw damaged_resource();
    const std::string name = hash + "." + *extension;
    return {"assets", name, std::string(library_asset_mime_type(name))};
}

/// Nothing for a file that is missing or closed to this user.
std::optional<struct stat> describe_file(const SharedFolder& folder, const std::string& name)
{
    try {
        struct stat status;
        if (::fstat(folder.open_file(name), &status) != 0) throw_last_error();
        return status;
    } catch (const InternalError& error) {
        if (is_not_found_error(error) || error.code() == std::errc::permission_denied) return std::nullopt;
        throw;
    }
}

}

http::Response serve_library_asset(AppState& state, const http::Request& request)
{
    const std::string& hash = request.path("hash");
    if (!is_content_hash(hash)) throw damaged_resource();
    const LibraryContext library = open_shared_library(state);
    const AskedFile file = find_asked_file(hash, request);
    const auto status = library.reach(
        [=](const SharedFolder& folder) { return describe_file(folder.below(file.folder), file.name); });
    // Elements of the page show a place holder whatever the answer says, so it has no text.
    if (!status) return {404, {}, {}};

    const std::uint64_t size = status->st_size;
    http::Response answer
        = http::serve_dated_file(request.headers(), {library.root / file.folder / file.name, 0, size},
            file.type, std::chrono::system_clock::from_time_t(status->st_mtime));
    // Many pictures are asked for at once. On a share that hangs they would keep all connections of the page.
    if (answer.status == 200 && file.type.starts_with("image/")) {
        answer.body = library.reach(
            [=](const SharedFolder& folder) { return folder.below(file.folder).read(file.name, size); });
    }
    return answer;
}
