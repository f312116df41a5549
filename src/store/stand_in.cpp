// Just enough to start the program until the real storage is there. Delete this file then.
#include "base/error.h"
#include "store/files.h"
#include "store/settings.h"

namespace fs = std::filesystem;

__attribute__((weak)) fs::path resolve_app_dir(std::optional<std::string_view> profile)
{
    if (profile.value_or("").empty()) throw InternalError("cannot make an empty path absolute");
    return fs::absolute(*profile);
}

__attribute__((weak)) Json prepare_storage(
    const fs::path& app_dir, bool, const std::optional<fs::path>&, const std::optional<fs::path>&)
{
    fs::create_directories(app_dir / "data");
    fs::create_directories(app_dir / "exports");
    const Json settings{{"askExportLocation", true}, {"dataRoot", (app_dir / "data").string()},
        {"exportRoot", (app_dir / "exports").string()}, {"pendingDataRoot", nullptr}};
    write_json_file(app_dir / "storage.json", settings);
    return settings;
}
