#include "records/canvas_assets.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/error.h"
#include "base/ids.h"
#include "store/files.h"
#include "support/canvas.h"
#include "support/errors.h"

namespace {

using testing::StartsWith;

struct CanvasAssets : testing::Test {
    CanvasState state;
    const Json canvas = state.put_canvas();
    const std::string canvas_id = canvas["id"];
    const std::filesystem::path folder = state.data_root / "ai-canvases" / canvas_id / "assets";

    std::string load(const std::string& id)
    {
        return error_of([&] { load_canvas_asset(state, canvas_id, id); });
    }
    std::string read(const std::string& id)
    {
        return error_of([&] { read_edit_asset(state, canvas, id); });
    }
};

TEST_F(CanvasAssets, AllWritersStoreWhatBothReadersAccept)
{
    for (const Json& record : {store_canvas_asset(state, canvas, "png", "image/png"),
             add_canvas_asset(state, canvas, "png", "image/png"),
             save_edit_asset(state, canvas, "png", "image/png")}) {
        const std::string id = record["id"];
        EXPECT_EQ(record,
            Json({{"id", id}, {"canvasId", canvas_id}, {"ownerId", state.user}, {"mimeType", "image/png"},
                {"fileName", id + ".png"}}));
        EXPECT_EQ(load_canvas_asset(state, canvas_id, id), record);
        const EditAsset asset = read_edit_asset(state, canvas, id);
        EXPECT_EQ(asset.record, record);
        EXPECT_EQ(asset.bytes, "png");
    }
    EXPECT_EQ(DataFolder(folder).names().size(), 6u);
}

TEST_F(CanvasAssets, EachWriterKnowsItsTypes)
{
    const char* unknown = "不支持的素材格式";
    for (const char* type : {"image/PNG", "image/png ", "text/plain; charset=utf-8"}) {
        EXPECT_EQ(error_of([&] { store_canvas_asset(state, canvas, "", type); }), unknown) << type;
    }
    store_canvas_asset(state, canvas, "", "audio/webm");
    EXPECT_EQ(error_of([&] { save_edit_asset(state, canvas, "", "audio/webm"); }), unknown);
}

TEST_F(CanvasAssets, ReadersRefuseWhatDoesNotBelongHere)
{
    const Json record = store_canvas_asset(state, canvas, "png", "image/png");
    const std::string id = record["id"];
    const struct {
        Json change;
        const char *loaded, *read;
    } cases[] = {
        {{{"canvasId", new_uuid()}}, "素材不存在", "素材不存在或无权访问"},
        {{{"fileName", id + ".bin"}}, "素材不存在", "素材无法读取: "},
        {{{"fileName", id + "./../x"}}, "素材不存在", "素材不存在或无权访问"},
        {{{"fileName", id + ".\\x"}}, "素材不存在", "素材不存在或无权访问"},
        {{{"fileName", ""}}, "素材不存在", "参数 fileName 无效"},
        {{{"ownerId", nullptr}}, "", "素材不存在或无权访问"},
        {{{"mimeType", "image/PNG"}}, "素材不存在", ""},
    };
    for (const auto& [change, loaded, read_error] : cases) {
        Json changed = record;
        changed.update(change);
        write_json_file(folder / (id + ".json"), changed);
        EXPECT_EQ(load(id), loaded) << change;
        EXPECT_THAT(read(id), StartsWith(read_error)) << change;
    }
    for (const std::string& unknown : {new_uuid(), "{" + id + "}", std::string("../x")}) {
        EXPECT_EQ(load(unknown), "素材不存在") << unknown;
        EXPECT_EQ(read(unknown), "素材不存在") << unknown;
    }

    // A lost file is a failure, not a missing asset.
    write_json_file(folder / (id + ".json"), record);
    std::filesystem::remove(folder / (id + ".png"));
    EXPECT_THROW(load_canvas_asset(state, canvas_id, id), InternalError);
    EXPECT_NE(load(id), "素材不存在");
    EXPECT_THAT(read(id), StartsWith("素材无法读取: "));
}

TEST_F(CanvasAssets, EditsEndWithTheirCanvas)
{
    Json deleted = canvas;
    deleted["historyDeleted"] = true;
    write_canvas(DataLock(state), deleted);
    EXPECT_EQ(error_of([&] { save_edit_asset(state, canvas, "", "image/png"); }), "画布不存在");
    EXPECT_EQ(error_of([&] { add_canvas_asset(state, canvas, "", "image/png"); }), "画布不存在");
    EXPECT_TRUE(DataFolder(folder).names().empty());
    EXPECT_EQ(read(new_uuid()), "画布不存在");
}

}
