#include "records/work_files.h"

#include <future>
#include <optional>
#include <utility>

#include <gtest/gtest.h>

#include "support/journals.h"

namespace {

TEST(StoredMedia, AreWrittenAndReadWhileOthersHoldTheDataLock)
{
    JournalState state;
    std::optional<DataLock> held(state);
    auto work = std::async(std::launch::async, [&] {
        save_work_file(state, "videos/a.mp4", "a film");
        share_work_file(state, "videos/a.mp4", "videos/b.mp4");
        std::filesystem::remove(resolve_asset_file(state, "videos/a.mp4"));
        return read_asset_file(state, "videos/b.mp4");
    });
    EXPECT_EQ(work.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    held.reset();
    EXPECT_EQ(work.get(), "a film");
}

TEST(StoredMedia, AreFoundBelowAFolderWithABackslashInItsName)
{
    JournalState state;
    const auto root = state.folder / R"(OFFICE\ada)";
    std::filesystem::rename(std::exchange(state.data_root, root), root);
    save_work_file(state, "videos/a.mp4", "a film");
    for (const std::string path : {"/videos/a.mp4", R"(/videos\a.mp4)"})
        EXPECT_EQ(read_asset_file(state, state.data_root.native() + path), "a film") << path;
}

}
