#pragma once

#include "support/errors.h"
#include "support/recording_shell.h"
#include "support/state.h"

#include "desktop/commands.h"

namespace support {

/// The state behind a window that nobody sees, on new folders.
struct Desktop {
    Desktop()
    {
        app.origin = "http://127.0.0.1:8123";
        native.appearance.document = {{"theme", "system"}};
        native.storage_settings.document = {{"dataRoot", app.data_root.string()},
            {"exportRoot", (app.folder / "exports").string()}, {"askExportLocation", false}};
        std::filesystem::create_directories(app.app_dir);
        put_file(app.app_dir / "storage.json", native.storage_settings.document.dump());
    }
    /// Before the state that its threads use.
    ~Desktop() { app.background.end(); }

    PageCall call(const std::string& command, const Json& arguments) const
    {
        return {.page = app.origin + "/settings", .command = command, .arguments = arguments.dump()};
    }

    Json act(const std::string& action, const Json& value = nullptr)
    {
        return handle_desktop_command(
            native, call("desktop_command", {{"action", action}, {"value", value}}));
    }
    std::string refusal(const std::string& action, const Json& value = nullptr)
    {
        return error_of([&] { act(action, value); });
    }

    TestState app;
    RecordingShell shell;
    NativeState native{.app = app, .shell = shell};
};

}
