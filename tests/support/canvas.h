#pragma once

#include <string>

#include "records/canvases.h"
#include "store/app_data.h"
#include "support/state.h"

/// A state with a local user and ways to put canvases there.
class CanvasState : public TestState {
public:
    /// Stores an empty canvas with `changes` merged in, as it would lie there.
    Json put_canvas(const Json& changes = Json::object())
    {
        Json canvas = new_canvas_document(user, nullptr);
        canvas = merge_json_values(canvas, changes);
        return *write_canvas(DataLock(*this), std::move(canvas));
    }

    std::filesystem::path canvas_file(const Json& canvas) const
    {
        return data_root / "ai-canvases" / (get_json_str(canvas, "id") + ".json");
    }

    std::string user = ensure_local_user(*this);
};
