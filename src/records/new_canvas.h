#pragma once

#include <filesystem>

#include "base/json.h"
#include "store/state.h"

/// The folder of a canvas that gets its files before the canvas itself is stored. Until then it holds a
/// marker, by which the next start knows what a kill has left (store/leftovers.h).
class NewCanvasFolder {
public:
    /// Throws InternalError.
    NewCanvasFolder(const AppState& state, const Json& canvas);
    /// Removes the folder unless the canvas was stored.
    ~NewCanvasFolder();
    NewCanvasFolder(const NewCanvasFolder&) = delete;

    /// The canvas is stored.
    void keep();

private:
    std::filesystem::path folder_; // empty once it is kept
};
