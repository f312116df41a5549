#include "store/last_start.h"

#include <iostream>

#include <sys/stat.h>

#include "base/error.h"
#include "store/files.h"

namespace {

Json read(const std::filesystem::path& app_dir)
{
    try {
        return read_json_guarded(last_start_path(app_dir));
    } catch (const InternalError&) {
        return nullptr;
    }
}

}

std::filesystem::path last_start_path(const std::filesystem::path& app_dir)
{
    return app_dir / "last-start.json";
}

bool is_disk_root(const std::filesystem::path& folder)
{
    struct stat status, above;
    if (::stat(folder.c_str(), &status) != 0 || ::stat((folder / "..").c_str(), &above) != 0) return false;
    return status.st_dev != above.st_dev || status.st_ino == above.st_ino;
}

LastStart read_last_start(const std::filesystem::path& app_dir)
{
    const Json noted = read(app_dir);
    const auto port = as_unsigned(get_json_member(noted, "port")).value_or(0);
    return {get_json_str(noted, "baseFolder"), get_json_str(noted, "dataRoot"),
        std::uint16_t(port <= UINT16_MAX ? port : 0), get_json_flag(noted, "isDiskRoot")};
}

void note_start(const std::filesystem::path& app_dir, const LastStart& start)
{
    const Json noted{{"baseFolder", start.base.native()}, {"dataRoot", start.data_root.native()},
        {"port", start.port}, {"isDiskRoot", is_disk_root(start.data_root)}};
    if (json_equal(read(app_dir), noted)) return;
    try {
        write_json_file(last_start_path(app_dir), noted);
    } catch (const InternalError& error) {
        std::cerr << "无法记录本次启动：" + describe_for_log(error) + "\n";
    }
}
