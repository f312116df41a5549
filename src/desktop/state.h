#pragma once

#include <functional>
#include <mutex>

#include "base/json.h"
#include "desktop/config.h"
#include "desktop/shell.h"
#include "store/state.h"

/// A settings file of the application folder as it was last written. Whoever writes the file takes the data
/// lock first, then `mutex`, and replaces the document after the write.
struct SettingsCopy {
    std::mutex mutex;
    Json document;

    Json copy()
    {
        const std::lock_guard lock(mutex);
        return document;
    }
};

/// What the parts of the desktop window share, from its start to the end of the program. The main thread
/// never waits for the data lock or for a SettingsCopy.
struct NativeState {
    AppState& app;
    Shell& shell;
    std::vector<std::string> arguments; // of this program run, without its name
    UpdateSource update_source;
    /// Lets another start of the program open a window of its own while this one is still ending.
    std::function<void()> release_instance;

    SettingsCopy appearance; // appearance.json; `theme` is "light", "dark" or "system"
    SettingsCopy storage_settings; // storage.json

    std::mutex update_mutex; // of update_state
    Json update_state;
};

/// Any other text means the system's theme.
inline Theme parse_theme(std::string_view name)
{
    if (name == "light") return Theme::light;
    return name == "dark" ? Theme::dark : Theme::system;
}
