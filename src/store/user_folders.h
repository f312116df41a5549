#pragma once

#include <filesystem>

/// The user's own folders after the XDG rules: "$XDG_CONFIG_HOME" or ~/.config, "$XDG_DATA_HOME" or
/// ~/.local/share. Throws InternalError when the user has no home folder.
std::filesystem::path user_config_folder();
std::filesystem::path user_data_folder();

/// The user's folder for pictures as the desktop names it, such as ~/图片, else ~/Pictures.
std::filesystem::path user_pictures_folder();
