/*
 * Ties a canvas folder to the lifetime of an object: the constructor creates and marks it, and the
 * destructor deletes it with its contents unless keep() was called before.
 */
#include "records/new_canvas.h"

#include "store/data_folder.h"
#include "store/files.h"
#include "store/leftovers.h"

NewCanvasFolder::NewCanvasFolder(const AppState& state, const Json& canvas)
    : folder_(data_path(state, data_names::canvas(get_json_str(canvas, "id"))).replace_extension())
{
    create_folders(folder_);
    write_file(folder_ / unfinished_canvas_marker, "");
}

NewCanvasFolder::~NewCanvasFolder()
{
    std::error_code ignored;
    if (!folder_.empty()) std::filesystem::remove_all(folder_, ignored);
}

void NewCanvasFolder::keep()
{
    std::error_code ignored; // beside its canvas it does no harm
    std::filesystem::remove(folder_ / unfinished_canvas_marker, ignored);
    // The empty path is what stops the destructor from deleting the folder.
    folder_.clear();
}
