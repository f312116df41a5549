#include "store/leftovers.h"

#include <gtest/gtest.h>

#include "support/state.h"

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

    remove_leftovers(state, now - std::chrono::hours(1), {});
    for (const std::string& name : old) EXPECT_TRUE(std::filesystem::exists(state.data_root / name)) << name;
    remove_leftovers(state, now + std::chrono::hours(1), {});
    for (const std::string& name : old) EXPECT_FALSE(std::filesystem::exists(state.data_root / name)) << name;
    for (const std::string& name : kept) EXPECT_TRUE(std::filesystem::exists(state.data_root / name)) << name;
    EXPECT_TRUE(std::filesystem::is_empty(state.app_dir));
}

}
