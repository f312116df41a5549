#include "store/user_folders.h"

#include <cstdlib>
#include <fstream>
#include <string>

#include <pwd.h>
#include <unistd.h>

#include "base/error.h"

namespace {

namespace fs = std::filesystem;

/// Relative paths in these variables are to be ignored.
fs::path absolute_path_in(const char* variable)
{
    const char* const text = std::getenv(variable);
    const fs::path path = text ? text : "";
    return path.is_absolute() ? path : fs::path();
}

fs::path home_folder()
{
    if (const fs::path home = absolute_path_in("HOME"); !home.empty()) return home;
    const passwd* const user = ::getpwuid(::getuid());
    if (user && *user->pw_dir == '/') return user->pw_dir;
    throw InternalError("无法读取本机应用数据目录");
}

}

fs::path user_config_folder()
{
    const fs::path folder = absolute_path_in("XDG_CONFIG_HOME");
    return folder.empty() ? home_folder() / ".config" : folder;
}

fs::path user_data_folder()
{
    const fs::path folder = absolute_path_in("XDG_DATA_HOME");
    return folder.empty() ? home_folder() / ".local/share" : folder;
}

fs::path user_pictures_folder()
{
    // Lines such as XDG_PICTURES_DIR="$HOME/图片".
    constexpr std::string_view name = "XDG_PICTURES_DIR=\"";
    constexpr std::string_view home = "$HOME/";
    std::ifstream file(user_config_folder() / "user-dirs.dirs");
    for (std::string line; std::getline(file, line);) {
        if (!line.starts_with(name) || !line.ends_with('"')) continue;
        const std::string value = line.substr(name.size(), line.size() - name.size() - 1);
        if (value.starts_with(home) && value.size() > home.size())
            return home_folder() / value.substr(home.size());
        if (value.starts_with('/')) return value;
    }
    return home_folder() / "Pictures";
}
