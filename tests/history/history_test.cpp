/*
 * Sends requests to the history routes and compares answers, stored data and files. Each test
 * first fills the state: put_data stores works and asset rows, state.put_canvas stores canvases,
 * and put_file lays down files, some of them damaged on purpose. Then ask sends a request and
 * checks the raw text of the answer as well, while listed reduces a listing to ids and titles in
 * their order. What a deletion cannot finish at once is left as a record in a cleanup folder for a
 * background pass that a listing sets off, so tests of that pass poll the disk with a time limit.
 */
#include <chrono>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "history/routes.h"
#include "history/view.h"
#include "records/journals.h"
#include "support/canvas_api.h"

namespace {

using testing::ElementsAre;
namespace fs = std::filesystem;

const Answer missing = refusal(404, "作品不存在");

/// The history routes on a state with works that are put there.
struct History : CanvasApi {
    History() { router.add(history_routes()); }

    Answer ask(const std::string& method, const std::string& path = {}, const Json& body = nullptr)
    {
        const http::Response response = request(method, "history" + path,
            body.is_null() ? http::Headers() : http::Headers{{"content-type", "application/json"}},
            json_value_to_string(body));
        // The parsed body is written out again and must give the very text that arrived. Comparing
        // only the parsed values would miss keys that arrive in another order.
        Answer answer = read(response);
        // Some answers are joined from texts. Their keys are sorted as well.
        EXPECT_EQ(std::get<std::string>(response.body), json_value_to_string(answer.body));
        return answer;
    }

    /// The ids of the listed works; canvases by their titles.
    std::vector<std::string> listed(const std::string& query = {})
    {
        std::vector<std::string> names;
        for (const Json& entry : ask("GET", query).body) {
            names.push_back(get_json_str(entry, entry.contains("aiCanvas") ? "prompt" : "id"));
        }
        return names;
    }

    Json work(const char* id, const Json& changes = Json::object())
    {
        // The changes replace whole values and a null stays in the record, so {"completedAt",
        // nullptr} gives a work whose time is null, not one without the key.
        Json record{{"id", id}, {"userId", state.user}, {"completedAt", "2026-01-01"}};
        record.update(changes);
        return record;
    }

    void put_file_of_work(const char* name) { put_file(state.data_root / "generated" / name, name); }
    bool has_file(const char* name) { return fs::exists(state.data_root / "generated" / name); }
    bool is_cleaned()
    {
        // A record leaves this folder once its files are dealt with, so an empty folder means that
        // nothing is pending. The folder may also not exist yet.
        const fs::path folder = state.data_root / "history-storage-cleanup";
        return !fs::exists(folder) || fs::is_empty(folder);
    }
};

// A work is hidden while a canvas holds it, and the canvas stands in the list instead. Works and
// canvases share one order by time, in which a work counts with completedAt and a canvas with
// updatedAt.
TEST_F(History, ListsWhatNoCanvasUsesNewestFirst)
{
    const auto with_node = [](const char* id) {
        return parse_json(
            R"({"dataflow":{"nodes":[{"data":{"generationId":")" + std::string(id) + R"("}}]}})");
    };
    state.put_canvas({{"title", "canvas"}, {"updatedAt", "2026-01-03"}, {"state", with_node("in canvas")}});
    // Even a deleted canvas keeps its work out of the list, and the canvas itself is not shown
    // either. The one titled "empty" has no content and is left out too.
    state.put_canvas({{"title", "deleted"}, {"historyDeleted", true}, {"storageCleanupComplete", true},
        {"state", with_node("in deleted canvas")}});
    state.put_canvas({{"title", "empty"}});
    // A null completedAt gives way to submittedAt, which puts "no time" at 2026-01-02, ahead of
    // "old" at 2026-01-01. An empty text does not give way: "empty time" comes last although it
    // was submitted in September. "same as canvas" ties with the canvas at 2026-01-03 and goes
    // first.
    put_data({{"generations",
        {work("empty time", {{"completedAt", ""}, {"submittedAt", "2026-09-01"}}),
            work("no time", {{"completedAt", nullptr}, {"submittedAt", "2026-01-02"}}),
            work("same as canvas", {{"completedAt", "2026-01-03"}}), work("old"), work("in canvas"),
            work("in deleted canvas"), work("deleted", {{"historyDeleted", true}}),
            work("foreign", {{"userId", "somebody"}})}}});

    EXPECT_THAT(listed(), ElementsAre("same as canvas", "canvas", "no time", "old", "empty time"));
    EXPECT_THAT(listed("?deleted=1&all=1"), ElementsAre());
    // Only "1" switches to deleted works, so "true" gives the normal list. A limit of 0 is raised
    // to 1.
    EXPECT_THAT(listed("?deleted=true&limit=0"), ElementsAre("same as canvas"));
    // The last of two equal parameters counts, and %2B2 is read as +2. With offset 1 that leaves
    // the second and third of the five entries.
    EXPECT_THAT(listed("?limit=9&limit=%2B2&offset=1"), ElementsAre("canvas", "no time"));
    // A negative limit and an offset that is no number are ignored, not clamped: a limit raised to
    // 1 would give one entry here, not five.
    EXPECT_THAT(listed("?limit=-5&offset=x").size(), 5u);
    EXPECT_THAT(listed("?offset=99999999999"), ElementsAre());
    // What the list hides because of a canvas can still be fetched by its id. Deleted and foreign
    // works answer like unknown ones.
    EXPECT_EQ(ask("GET", "/in%20canvas").status, 200);
    EXPECT_EQ(ask("GET", "/deleted"), missing);
    EXPECT_EQ(ask("GET", "/foreign"), missing);
    EXPECT_EQ(ask("GET", "/projects"), missing);
}

/// Only the history fetches it.
TEST_F(History, ListsWorksOfCanvasesThatWaitForAPicture)
{
    for (const bool is_deleted : {false, true}) {
        const std::string id = is_deleted ? "of deleted canvas" : "waiting";
        // Both canvases claim a partial work whose journal still names a picture to fetch. The
        // work of the live canvas must appear in spite of that canvas, the one of the deleted
        // canvas must not. "complete" has no such journal and stays hidden.
        state.put_canvas({{"title", "canvas"}, {"historyDeleted", is_deleted},
            {"storageCleanupComplete", is_deleted}, {"generationIds", {id, "complete"}}});
        Json journal = new_journal(state.user, is_deleted ? "r1" : "r2");
        journal.update({{"generationId", id}, {"outputs", {{{"pendingImageUrl", "https://x.test/1.png"}}}}});
        const auto path = resolve_journal_path(state, state.user, get_json_str(journal, "requestId"));
        // The temporary lock lives until the end of the full expression, so it is held during the
        // whole write.
        write_new_journal(DataLock(state), path, journal);
    }
    const Json partial{{"status", "partial"}};
    put_data(
        {{"generations", {work("waiting", partial), work("of deleted canvas", partial), work("complete")}}});
    EXPECT_THAT(listed(), ElementsAre("waiting"));
}

/// It may use the work that is to go.
TEST_F(History, ADamagedCanvasOnlyKeepsWorksFromBeingDeleted)
{
    put_data({{"generations", {work("a")}}});
    // The text "{" is not valid JSON, so nobody can tell which works this canvas uses. Listing
    // goes on without it, but deleting answers 500 and leaves the work in place.
    put_file(state.canvas_file(state.put_canvas()), "{");
    EXPECT_THAT(listed(), ElementsAre("a"));
    EXPECT_EQ(ask("DELETE", "/a").status, 500);
    EXPECT_THAT(listed(), ElementsAre("a"));
}

/// They only tell of work that is still under way.
TEST_F(History, NeedsNoJournalsOfOlderFilms)
{
    put_data({{"generations", {work("a")}}});
    // A plain file stands where a folder would be, so any attempt to read journals from it must
    // fail. Listing and both kinds of deletion have to get by without them.
    put_file(state.data_root / "video-generation-journals", "no folder");
    EXPECT_THAT(listed(), ElementsAre("a"));
    EXPECT_EQ(ask("DELETE", "/a").status, 200);
    EXPECT_EQ(send("DELETE", path_of(state.put_canvas())).status, 200);
}

// The works come to 60 + 3 = 63, more than the usual page of 50, so the sizes show whether a page
// limit was applied.
TEST_F(History, FiltersExcludeEachOtherAndLiftThePageOnlyWithAll)
{
    Json works = Json::array();
    for (int i = 0; i < 60; ++i)
        works.push_back(work("many", {{"isFavorite", true}, {"publicProjectName", "B"}}));
    // Only a real true makes a favourite. The text "true" here and the number 1 below do not,
    // which is why the favourites come to 60 and not 62.
    works.push_back(work("named", {{"publicProjectName", " A "}, {"isFavorite", "true"}}));
    // The name is an ideographic space, which is trimmed like a common one and so counts as no
    // name. The number 5 in the next work is no name either.
    works.push_back(work("typed", {{"publicProjectType", "house"}, {"publicProjectName", "\u3000"}}));
    works.push_back(work("bare", {{"isFavorite", 1}, {"publicProjectName", 5}}));
    put_data({{"generations", works}});

    // "all" alone does not lift the page, and neither does a project name of blanks, since "++"
    // decodes to two spaces and is no filter after trimming. An explicit limit may go beyond 50.
    EXPECT_EQ(listed("?all=1").size(), 50u);
    EXPECT_EQ(listed("?all=1&projectName=++").size(), 50u);
    EXPECT_EQ(listed("?limit=500").size(), 63u);
    EXPECT_EQ(listed("?favoritesOnly=1").size(), 50u);
    EXPECT_EQ(listed("?favoritesOnly=1&all=1").size(), 60u);
    // The wanted and the stored name are both trimmed, so " A" finds " A ".
    EXPECT_THAT(listed("?projectName=+A"), ElementsAre("named"));
    // The filter for works without a name wins; together with the name A it would find nothing. In
    // the next line "typed" drops out because it has a project type.
    EXPECT_THAT(listed("?withoutProjectName=1&projectName=A"), ElementsAre("typed", "bare"));
    EXPECT_THAT(listed("?missingPublicMeta=1&withoutProjectName=1"), ElementsAre("bare"));
}

TEST_F(History, AGenerationIsShownWithItsFiles)
{
    const auto file = [](const Json& changes) {
        Json record{{"generationId", "g"}, {"kind", "input"}};
        record.update(changes);
        return record;
    };
    // The rows are stored as c, b, a and come out by sortOrder. The numbers 2 and 2.0 are equal,
    // and then b goes ahead of c. The row of generation h must not appear.
    put_data({{"generations", {work("g", {{"publicLikeCount", 7}, {"ownerName", "x"}, {"projectId", "p"}})}},
        {"assets",
            {file({{"id", "c"}, {"sortOrder", 2}, {"kind", "output"}, {"createdAt", "then"}}),
                file({{"id", "b"}, {"sortOrder", 2.0}, {"workflowState", nullptr}, {"kind", "output"}}),
                file({{"id", "a"}, {"sortOrder", -1}, {"updatedAt", "now"}}),
                {{"id", "other"}, {"generationId", "h"}}}}});
    // Stored likes and owner are replaced by fixed values: 7 becomes 0 and "x" becomes
    // "desktop-local". A missing workflowState is "draft" for an output and null for an input,
    // while a stored null stays. A missing updatedAt takes createdAt, or null if that is missing
    // as well.
    Json expected = work("g",
        {{"publicLikeCount", 0}, {"publicLikedByMe", false}, {"ownerName", "desktop-local"},
            {"projectId", "p"},
            {"assets",
                {file({{"id", "a"}, {"sortOrder", -1}, {"workflowState", nullptr}, {"updatedAt", "now"}}),
                    file({{"id", "b"}, {"sortOrder", 2.0}, {"workflowState", nullptr}, {"kind", "output"},
                        {"updatedAt", nullptr}}),
                    file({{"id", "c"}, {"sortOrder", 2}, {"workflowState", "draft"}, {"kind", "output"},
                        {"createdAt", "then"}, {"updatedAt", "then"}})}}});
    // These keys are not in the stored work, yet the answer must carry them as null.
    for (const char* key : {"localEdit", "publicCategoryId", "publicCategoryCustomLabel", "publicTitle",
             "publicProjectName", "publicProjectType", "publicDrawingType"}) {
        expected[key] = nullptr;
    }
    EXPECT_EQ(ask("GET", "/g").body, expected);
    EXPECT_EQ(ask("GET").body, Json({expected}));
}

TEST_F(History, ACanvasIsShownInTheSameShape)
{
    put_data({{"projects", {{{"id", "p"}, {"name", "Project"}, {"projectType", "house"}}}}});
    // Each value checks one rule: the text "true" is no favourite, the project's name beats the
    // canvas's own, a published canvas without a time still counts as published, and quantity is
    // the number of items, here 2.
    const Json canvas = state.put_canvas({{"title", "t"}, {"projectId", "p"}, {"isFavorite", "true"},
        {"publicProjectName", "mine"}, {"published", {{"state", Json::object()}}},
        {"state", {{"items", {Json::object(), Json::object()}}}}});
    const Json entry = ask("GET", path_of(canvas)).body;
    EXPECT_EQ(ask("GET").body, Json({entry}));
    EXPECT_EQ(entry["aiCanvas"], canvas);
    EXPECT_EQ(entry["quantity"], 2);
    EXPECT_EQ(entry["isFavorite"], false);
    EXPECT_EQ(entry["isPublished"], true);
    EXPECT_EQ(entry["publishedAt"], nullptr);
    EXPECT_EQ(entry["publicProjectName"], "Project");
    EXPECT_EQ(entry["publicProjectType"], "house");
    EXPECT_EQ(entry["completedAt"], canvas["updatedAt"]);

    // An explicit null for the type holds against the project, whereas the canvas above, which
    // lacks the key, took "house" from it.
    const Json typeless = state.put_canvas({{"projectId", "p"}, {"publicProjectType", nullptr}});
    EXPECT_EQ(ask("GET", path_of(typeless)).body["publicProjectType"], nullptr);
}

TEST_F(History, WorksCanBeMarked)
{
    put_data({{"generations", {work("other"), work("g")}}});
    // Values are stored as they come, even a text for isFavorite or a number for the title. The
    // prompt is not among the fields that may be changed and is dropped.
    const Json patch{{"isFavorite", "yes"}, {"publicTitle", 5}, {"historyDeleted", false}, {"prompt", "no"}};
    Json marked = work("g", patch);
    marked.erase("prompt");
    for (const char* method : {"PATCH", "PUT"}) {
        const Answer answer = ask(method, "/g", patch);
        EXPECT_EQ(answer.body["ok"], true);
        EXPECT_EQ(answer.body["generation"]["publicTitle"], 5);
        EXPECT_EQ(stored_app_data(state)["generations"], Json({work("other"), marked}));
    }
    // A body that is no object changes nothing but is still answered with 200.
    EXPECT_EQ(ask("PATCH", "/g", Json::array({1})).status, 200);
    EXPECT_EQ(ask("PATCH", "/h", patch), missing);
    EXPECT_EQ(ask("POST", "/g/restore"), refusal(404, "作品已删除"));

    const Json canvas = state.put_canvas();
    // A canvas is stricter than a work: the patch that the work took is refused here as a whole.
    EXPECT_EQ(ask("PATCH", path_of(canvas), patch), refusal(400, "参数无效"));
    const Answer favourite = ask("PATCH", path_of(canvas), {{"isFavorite", true}});
    EXPECT_EQ(favourite, (Answer{200, {{"ok", true}, {"canvas", stored(canvas)}}}));
    EXPECT_EQ(favourite.body["canvas"]["isFavorite"], true);
    EXPECT_EQ(ask("DELETE", path_of(canvas)).body["canvas"]["historyDeleted"], true);
    EXPECT_EQ(ask("POST", path_of(canvas) + "/restore"), refusal(404, "作品已删除"));
}

TEST_F(History, DeletingRemovesTheFilesThatNobodyElseUses)
{
    const auto file = [](const char* id, const char* name) {
        return Json{{"generationId", id}, {"filePath", "generated/" + std::string(name)}};
    };
    // Work "a" names its own file twice, which must not count as use by somebody else. The
    // memberships are a text instead of a list and must not stop the deletion.
    put_data({{"generations", {work("a"), work("b"), work("in canvas")}},
        {"assets", {file("a", "own"), file("a", "own"), file("a", "shared"), file("b", "shared")}},
        {"publicGenerationLikes", {{{"generationId", "a"}}}}, {"resourceThemeMemberships", "odd"}});
    for (const char* name : {"own", "shared"}) put_file_of_work(name);
    Json journal = new_journal(state.user, "r");
    journal["generationId"] = "a";
    write_new_journal(
        DataLock(state), data_path(state, data_names::journal(get_json_str(journal, "key"))), journal);
    const fs::path fetched = state.data_root / data_names::journal_result(get_json_str(journal, "key"), 0);
    put_file(fetched, "a result that the history did not take");
    // "only there" has no row among the generations. It is still answered with 409 and not 404,
    // because use by a canvas outweighs the missing row.
    state.put_canvas({{"generationIds", {"in canvas", "only there"}}});
    // A deleted canvas no longer holds its works, otherwise "a" could not be deleted below.
    state.put_canvas({{"generationIds", {"a"}}, {"historyDeleted", true}, {"storageCleanupComplete", true}});

    const Answer used = refusal(409, "作品仍被画布引用，请从画布中删除");
    EXPECT_EQ(ask("DELETE", "/in%20canvas"), used);
    EXPECT_EQ(ask("DELETE", "/only%20there"), used);
    EXPECT_EQ(ask("DELETE", "/nobody"), missing);
    EXPECT_EQ(ask("DELETE", "/a"), (Answer{200, {{"ok", true}}}));
    EXPECT_EQ(ask("DELETE", "/a"), missing);
    EXPECT_FALSE(has_file("own"));
    EXPECT_FALSE(fs::exists(fetched));
    EXPECT_TRUE(load_generation_journal(state, state.user, "r")) << "knows that the work was deleted";
    EXPECT_TRUE(has_file("shared"));
    // The shared file is still used by "b", so the record of the first deletion has to stay until
    // that use has ended.
    EXPECT_FALSE(is_cleaned());
    const Json document = stored_app_data(state);
    EXPECT_EQ(document["assets"], Json({file("b", "shared")}));
    EXPECT_EQ(document["publicGenerationLikes"], Json::array());

    // Setting historyDeleted through PATCH is a full deletion, with the answer and the removal of
    // files that DELETE has.
    EXPECT_EQ(ask("PATCH", "/b", {{"historyDeleted", true}}), (Answer{200, {{"ok", true}}}));
    EXPECT_FALSE(has_file("shared"));
    ask("GET"); // finishes the first one, whose file was still in use
    for (int i = 0; i < 500 && !is_cleaned(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(is_cleaned());
}

TEST_F(History, TheBackgroundFinishesWhatCanBeFinished)
{
    put_data({{"generations", {work("alive")}}});
    // Writes a cleanup record by hand, as a deletion that was not finished would leave it.
    const auto put_record
        = [&](const char* id, const Json& paths, const char* owner, const std::string& asked) {
              const std::string name = "history-storage-cleanup/" + new_uuid() + ".json";
              write_json_file(state.data_root / name,
                  {{"ownerId", owner}, {"requestedBy", asked}, {"generationId", id}, {"paths", paths}});
              return state.data_root / name;
          };
    for (const char* name : {"living", "foreign", "gone"}) put_file_of_work(name);
    // Each record is kept for a reason of its own: its work still exists, one of its paths is no
    // text, or another user asked for it. The odd one is left as a whole, so its valid path is not
    // removed either.
    const fs::path kept[] = {
        put_record("alive", {"generated/living"}, state.user.c_str(), state.user),
        put_record("odd", {"generated/living", 1}, state.user.c_str(), state.user),
        put_record("foreign", {"generated/foreign"}, "somebody", "somebody"),
    };
    // Who asked decides, not who owns the work: this record is carried out for the current user
    // although the owner is somebody else. A file that is already gone does not hold it up.
    const fs::path finished
        = put_record("gone", {"generated/gone", "generated/missing"}, "somebody", state.user);
    const Json canvas = state.put_canvas({{"historyDeleted", true}});

    ask("GET");
    // Waits for up to 500 × 10 ms, which is 5 seconds, and ends early once the record is gone.
    for (int i = 0; i < 500 && fs::exists(finished); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    {
        // The record can vanish while the pass is still busy with others. Getting the lock means
        // that its holder has let go, so the checks below see a settled state.
        const DataLock end_of_pass(state);
    }
    EXPECT_FALSE(fs::exists(finished));
    EXPECT_FALSE(has_file("gone"));
    for (const fs::path& record : kept) EXPECT_TRUE(fs::exists(record));
    EXPECT_TRUE(has_file("living"));
    EXPECT_TRUE(has_file("foreign"));
    EXPECT_EQ(stored(canvas)["storageCleanupComplete"], true);

    // The next pass comes after a minute at the earliest.
    put_file_of_work("gone");
    const fs::path waiting = put_record("gone", {"generated/gone"}, "somebody", state.user);
    ask("GET");
    // Gives a pass that came too early the time to begin; the lock below then waits for it.
    // Without both, the check could succeed just by being too quick.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    {
        const DataLock end_of_pass(state);
    }
    EXPECT_TRUE(fs::exists(waiting));
}

}
