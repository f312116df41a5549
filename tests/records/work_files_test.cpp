#include "records/work_files.h"

#include <future>
#include <optional>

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

}
