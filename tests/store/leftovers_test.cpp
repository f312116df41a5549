#include "store/leftovers.h"

#include <gtest/gtest.h>

#include "records/new_canvas.h"
#include "support/canvas.h"

namespace {

TEST(Leftovers, OnlyUnfinishedFilesOfEarlierStartsGo)
{
    TestState state;
    const std::string id = new_uuid();
    const std::string old[] = {".app-data.json." + id + ".tmp",
        "ai-canvases/a/assets/." + id + ".json." + id + ".tmp", "generated/" + id + "." + id + ".tmp",
        "image-generation-journals/." + id + ".json." + id + ".tmp"};
    const std::string kept[]
        = {"app-data.json", id + ".tmp", "generated/a.tmp", "generated/a." + id + ".tmp.png"};
    for (const std::string& name : old) put_file(state.data_root / name, "");
    for (const std::string& name : kept) put_file(state.data_root / name, "");
    put_file(state.app_dir / (".storage.json." + id + ".tmp"), "");
    const auto now = std::filesystem::file_time_type::clock::now();

    const auto exports = state.folder / "exports";
    put_file(exports / (".download." + id + ".tmp"), "");
    put_file(exports / "mine.tmp", "");
    remove_leftovers(state, now - std::chrono::hours(1), {});
    for (const std::string& name : old) EXPECT_TRUE(std::filesystem::exists(state.data_root / name)) << name;
    remove_leftovers(state, now + std::chrono::hours(1), {});
    remove_leftovers_in(exports, now + std::chrono::hours(1));
    for (const std::string& name : old) EXPECT_FALSE(std::filesystem::exists(state.data_root / name)) << name;
    for (const std::string& name : kept) EXPECT_TRUE(std::filesystem::exists(state.data_root / name)) << name;
    EXPECT_TRUE(std::filesystem::is_empty(state.app_dir));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(exports), {}), 1);
}

TEST(Leftovers, ACanvasThatWasNeverStoredGoesAndNoOther)
{
    CanvasState state;
    const Json never_stored = new_canvas_document(state.user, nullptr), stored = state.put_canvas();
    const Json damaged = new_canvas_document(state.user, nullptr);
    const auto folder_of = [&](const Json& canvas) { return state.canvas_file(canvas).replace_extension(); };
    for (const Json& canvas : {never_stored, stored}) {
        // The program is killed, so that nobody takes the folder away.
        new NewCanvasFolder(state, canvas);
        put_file(folder_of(canvas) / "assets/a.png", "a");
    }
    put_file(folder_of(damaged) / "assets/a.png", "a");
    remove_leftovers(state, std::filesystem::file_time_type::clock::now() + std::chrono::hours(1), {});
    EXPECT_FALSE(std::filesystem::exists(folder_of(never_stored)));
    EXPECT_TRUE(std::filesystem::exists(folder_of(stored) / "assets/a.png"));
    EXPECT_TRUE(std::filesystem::exists(folder_of(damaged) / "assets/a.png"));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_of(stored)), {}), 1);
}

}
