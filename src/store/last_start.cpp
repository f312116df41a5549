#include "store/last_start.h"

#include <iostream>

#include "base/error.h"
#include "store/files.h"

namespace {

constexpr const char* file_name = "last-start.json";

Json read(const std::filesystem::path& app_dir)
{
    try {
        return read_json_guarded(app_dir / file_name);
    } catch (const InternalError&) {
        return nullptr;
    }
}

}

LastStart read_last_start(const std::filesystem::path& app_dir)
{
    const Json noted = read(app_dir);
    const auto port = as_unsigned(get_json_member(noted, "port")).value_or(0);
    return {get_json_str(noted, "baseFolder"), get_json_str(noted, "dataRoot"),
        std::uint16_t(port <= UINT16_MAX ? port : 0)};
}

void note_start(const std::filesystem::path& app_dir, const LastStart& start)
{
    const Json noted{
        {"baseFolder", start.base.native()}, {"dataRoot", start.data_root.native()}, {"port", start.port}};
    if (json_equal(read(app_dir), noted)) return;
    try {
        write_json_file(app_dir / file_name, noted);
    } catch (const InternalError& error) {
        std::cerr << "无法记录本次启动：" + describe_for_log(error) + "\n";
    }
}
