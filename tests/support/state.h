#pragma once

#include <cstdlib>

#include "store/state.h"
#include "support/folder.h"

/// The shared state of a program on new, empty folders, without a server. Its keys are protected with a
/// key file of its own.
class TestState : public AppState {
public:
    TestState()
    {
        app_dir = folder / "profile";
        data_root = folder / "data";
        std::filesystem::create_directories(data_root);
        use_key_file_in("config");
    }

    /// Before its folders go.
    ~TestState() { background.end(); }

    /// Another name plays another user.
    void use_key_file_in(const char* name) { setenv("XDG_CONFIG_HOME", (folder / name).c_str(), 1); }

    TemporaryFolder folder;
};
