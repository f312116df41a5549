#include <chrono>

#include <fcntl.h>
#include <sys/stat.h>

#include "base/descriptor.h"
#include "http/ranges.h"
#include "library/failures.h"
#include "library/handlers.h"
#include "library/place.h"
#include "library/store.h"
#include "store/files.h"

namespace {

struct AskedFile {
    std::string path; // below the library's root
    std::string type;
};

AskedFile find_asked_file(const std::string& hash, const http::Request& request)
{
    if (request.query("thumb") == "1") return {"thumbs/" + hash + ".webp", "image/webp"};
    const auto extension = request.query("ext");
    if (!extension) throw damaged_resource();
    const std::string name = hash + "." + *extension;
    return {"assets/" + name, std::string(library_asset_mime_type(name))};
}

/// Elements of the page show a place holder whatever the answer says, so it has no text.
http::Response serve_nothing(const InternalError& error)
{
    const bool is_absent = is_not_found_error(error) || error.code() == std::errc::permission_denied;
    return {is_absent ? 404 : 500, {}, {}};
}

}

http::Response serve_library_asset(AppState& state, const http::Request& request)
{
    const std::string& hash = request.path("hash");
    if (!is_content_hash(hash)) throw damaged_resource();
    const std::filesystem::path root = open_shared_library(state).root;
    const AskedFile file = find_asked_file(hash, request);
    const std::filesystem::path path = reach_library([&] { return resolve_below(root, file.path); });

    struct stat status;
    try {
        const Descriptor opened(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
        if (::fstat(opened, &status) != 0) throw_last_error();
    } catch (const InternalError& error) {
        return serve_nothing(error);
    }
    if (!S_ISREG(status.st_mode)) return {404, {}, {}};
    return http::serve_dated_file(request.headers(), {path, 0, std::uint64_t(status.st_size)}, file.type,
        std::chrono::system_clock::from_time_t(status.st_mtime));
}
