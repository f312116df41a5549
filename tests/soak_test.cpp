// Paid work of all kinds at once, while the program is killed, its disk fills up and its data folder goes
// away at random moments. Takes its time, so it is run by hand, where a disk may be mounted:
//
//   LUMETRA_SOAK_SECONDS=60 build/release/lumetra_tests --gtest_also_run_disabled_tests
//   --gtest_filter='*Soak*'

#include <csignal>
#include <cstdlib>
#include <map>
#include <random>
#include <thread>

#include <gtest/gtest.h>

#include "base/hash.h"
#include "image/encode.h"
#include "records/canvases.h"
#include "store/app_data.h"
#include "support/models.h"
#include "support/server.h"
#include "support/small_disk.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

// One speech node is made ahead for each order number, so this also bounds the size of the canvas.
constexpr int max_orders = 2000;
constexpr const char* models[] = {"painter", "wan", "film", "speaker"};

struct Order {
    // Goes out as the request id, so asking again with it means the same order.
    std::string id = new_uuid();
    std::string model;
    std::string mark; // stands in what the provider gets
    int quantity = 1;
    Json answer; // null when the program was killed meanwhile
};

class SoakOfPaidWork : public testing::Test {
protected:
    SoakOfPaidWork()
    {
        // Without the disk nothing is prepared. The test then skips itself before it touches share
        // or server, which are still empty.
        if (!disk.is_there) return;
        AppState state;
        state.data_root = profile / "data";
        user = ensure_local_user(state);
        Json settings = make_model_settings(services.secure_origin(),
            {{"painter", "openai-v1-images-generations"}, {"wan", "dashscope-native-image"},
                {"film", "minimax-v2-video-generation"}, {"speaker", "minimax-t2a"}});
        settings["models"].back()["kind"] = "audio";
        // Nobody answers at the main connection of some, so their backup serves.
        Json main = settings["connections"][0];
        main.update({{"id", "main"}, {"name", "main"}, {"baseUrl", "http://127.0.0.1:9"}});
        settings["connections"].push_back(std::move(main));
        for (const char* model : {"painter", "film"})
            settings["routes"][model] = {{{"connectionId", "main"}}, {{"connectionId", "c"}}};
        // As plain text: this process has another key file than the program.
        const auto file = state.data_root / "app-data.json";
        // Only the settings are exchanged; whatever else ensure_local_user left in the document
        // stays.
        Json document = parse_json(file_text(file));
        document["apiSettingsV2"] = std::move(settings);
        put_file(file, document.dump());

        Json board = new_canvas_document(user, nullptr);
        // A speech order names a node instead of sending a text, so the nodes must exist
        // beforehand. The mark is the node's id and also part of its prompt, which carries it to
        // the provider.
        for (int i = 0; i < max_orders; ++i) {
            board["state"]["dataflow"]["nodes"].push_back({{"id", mark_of(i)}, {"kind", "ai-tts"},
                {"prompt", "朗读" + mark_of(i)}, {"modelId", "speaker"}, {"data", Json::object()}});
        }
        // The lock is a temporary and is released at the end of this statement, before the program
        // is started on the same folder.
        canvas = get_json_str(*write_canvas(DataLock(state), std::move(board)), "id");
        script_services();
        share.emplace(profile / "data");
    }

    // The sign on both sides keeps marks apart: "#1#" is not found inside "#12#".
    static std::string mark_of(int number) { return "#" + std::to_string(number) + "#"; }

    // Each path has one answer, good for a million calls and given after 80 ms. The delay widens
    // the time in which a kill can hit a request under way.
    void script_services()
    {
        const std::string picture = base64_encode(encode_png(Image(400, 300, 0x336699FF)));
        const auto answer = [&](const char* path, Json content) {
            content.update({{"path", path}, {"times", 1'000'000}, {"delayMs", 80}});
            services.answer(content);
        };
        const auto url = [&](const char* path) { return services.secure_origin() + path; };
        answer("/v1/images/generations", {{"json", {{"data", {{{"b64_json", picture}}}}}}});
        // All orders share the task ids t and v and the files behind them. Only the submission
        // carries a mark, so only submissions are counted later.
        answer("/api/v1/services/aigc/image-generation/generation",
            {{"json", {{"output", {{"task_id", "t"}}}}}});
        answer("/api/v1/tasks/t",
            {{"json", {{"output", {{"task_status", "SUCCEEDED"}, {"image_url", url("/a.png")}}}}}});
        answer("/a.png", {{"base64", picture}});
        answer("/v2/video_generation", {{"json", {{"task_id", "v"}}}});
        answer("/v2/query/video_generation/v",
            {{"json", {{"status", "success"}, {"video_url", url("/a.mp4")}}}});
        answer("/a.mp4", {{"text", std::string(20'000, 'v')}});
        answer("/v1/t2a_v2",
            {{"json",
                {{"base_resp", {{"status_code", 0}}}, {"data", {{"audio", std::string(20'000, '0')}}}}}});
    }

    // The new server is made before the lock is taken, so workers asking for the current one don't
    // wait for it to start. Until the exchange they may still call the old one, which work()
    // bears.
    void start()
    {
        auto next = std::make_shared<support::Server>(
            profile, std::vector<std::string>(), services.secure_environment());
        const std::lock_guard lock(mutex);
        server = std::move(next);
    }

    // Hands out shared ownership, so a worker in the middle of a call keeps its server object
    // alive when start() puts another in its place.
    std::shared_ptr<support::Server> current()
    {
        const std::lock_guard lock(mutex);
        return server;
    }

    // SIGKILL cannot be caught, so the program has no chance to finish its writing. The reference
    // stays valid after the temporary pointer is gone because the member still owns the object,
    // and start() is called by the same thread as this method.
    void kill()
    {
        support::Process& process = current()->process();
        ::kill(process.id(), SIGKILL);
        process.wait();
    }

    // Builds the same request whenever it gets the same order, with the same request id;
    // check_speech relies on this. Speech carries the mark as its node id, the other models carry
    // it in the prompt.
    Json place(const Order& order)
    {
        if (order.model == "speaker") {
            return parse_json(current()
                    ->send("POST", "/api/ai-canvases/" + canvas + "/media",
                        {{"action", "speech"}, {"nodeId", order.mark}, {"requestId", order.id}})
                    .body);
        }
        const std::vector<http::FormField> form{{"modelId", order.model}, {"prompt", "一座雪山" + order.mark},
            {"clientRequestId", order.id}, {"quantity", std::to_string(order.quantity)}};
        return parse_json(current()->send({.method = "POST", .url = "/api/generate", .body = form}).body);
    }

    /// Places orders one after another until the time is up.
    void work(steady_clock::time_point end, unsigned seed, std::vector<Order>& placed)
    {
        std::mt19937 random(seed);
        while (steady_clock::now() < end) {
            // The counter is atomic and shared by the workers, so no two orders get the same mark.
            const int number = last_number++;
            if (number >= max_orders) return;
            Order order{.model = models[random() % std::size(models)], .mark = mark_of(number)};
            if (order.model != "speaker") order.quantity = 1 + int(random() % 2);
            try {
                order.answer = place(order);
            } catch (const http::CallError&) {
                // The program begins anew.
            }
            // Failed calls return quickly. Without the pause, an outage would use up many of the
            // 2000 numbers.
            if (order.answer.is_null() || order.answer.contains("error")) std::this_thread::sleep_for(100ms);
            // Kept even without an answer, since the provider may have got the order before the
            // program died.
            placed.push_back(std::move(order));
        }
    }

    /// Asks until the provider has nothing left to give.
    Json finish(const Order& order)
    {
        Json answer;
        // At most 300 rounds with 50 ms between them, so about 15 seconds plus the calls. After
        // that the last answer is returned as it stands, and the caller's checks decide.
        for (int i = 0; i < 300; ++i) {
            answer = parse_json(
                current()->send("POST", "/api/generate/recover", {{"clientRequestId", order.id}}).body);
            // An order with an unknown outcome may stay pending, so it is not waited for. Open
            // downloads still are.
            const bool waits
                = answer.value("state", "") == "pending" && !answer.value("outcomeUnknown", false);
            if (!waits && answer.value("pendingDownloadCount", 0) == 0) break;
            std::this_thread::sleep_for(50ms);
        }
        return answer;
    }

    // Compares three accounts of one order: the submissions the provider saw, the journal on disk,
    // and the files named in the final answer.
    void check_generation(const Order& order, std::size_t sent)
    {
        const Json answer = finish(order);
        const auto path
            = profile / "data/image-generation-journals" / (hash_id_pair(user, order.id) + ".json");
        // The journal has to be there before the provider is asked. If it is missing, not a single
        // request may have arrived.
        if (!std::filesystem::exists(path)) {
            EXPECT_EQ(sent, 0u) << answer;
            return;
        }
        const Json journal = parse_json(file_text(path));
        const std::string type = order.model == "film" ? "video/" : "image/";
        std::size_t delivered = 0;
        for (const Json& file : get_json_array(get_json_member(answer, "generation"), "assets")) {
            // Files of another type don't count as delivered, such as a picture among the assets
            // of a film.
            if (!get_json_str(file, "mimeType").starts_with(type)) continue;
            ++delivered;
            EXPECT_TRUE(std::filesystem::exists(profile / "data" / get_json_str(file, "filePath")));
        }
        // An index must be noted before its submission goes out, so the provider may have seen
        // fewer than the journal lists but never more. With two indices, a third request would be
        // a second payment.
        EXPECT_LE(sent, journal["nativeSubmissionIndices"].size()) << "sent twice";
        // Only the last answer can have been lost on its way, and then the user is told.
        const bool told = answer.value("outcomeUnknown", false) || get_json_flag(journal, "outcomeUnknown");
        // One missing result is allowed if the user was told. With two sent and one delivered the
        // sum is then 2 and passes; with none delivered it is 1 and fails. More delivered than
        // sent fails as well.
        EXPECT_EQ(delivered + (delivered < sent && told ? 1 : 0), sent) << answer << journal;
    }

    // A speech order may reach the provider once at most. If the first answer held an asset,
    // placing the order again must give back the very same answer, even after the program was
    // killed in between.
    void check_speech(const Order& order, std::size_t sent)
    {
        EXPECT_LE(sent, 1u);
        if (!order.answer.is_object() || !order.answer.contains("asset")) return;
        EXPECT_EQ(place(order), order.answer) << "the same answer again";
    }

    // The order of these members matters. The profile path needs the disk's folder, and
    // destruction runs backwards, so the server goes before the services, the share and the disk
    // it works with.
    support::SmallDisk disk{400};
    const std::filesystem::path profile = disk.folder / "profile";
    std::optional<support::Share> share;
    support::AiServices services;
    std::string user, canvas;
    std::mutex mutex;
    std::shared_ptr<support::Server> server;
    std::atomic<int> last_number = 0;
};

TEST_F(SoakOfPaidWork, DISABLED_LosesNothingAndPaysNothingTwice)
{
    if (!disk.is_there) GTEST_SKIP() << "this user cannot mount a disk";
    const char* const seconds = std::getenv("LUMETRA_SOAK_SECONDS");
    const unsigned seed = std::random_device()();
    std::cout << "seed " << seed << std::endl;
    std::mt19937 random(seed);
    const auto end = steady_clock::now() + std::chrono::seconds(seconds ? std::atoi(seconds) : 60);
    start();

    // Each worker fills a list of its own, so no lock is needed. The lists are declared before the
    // threads and so outlive them, even when the test is left early.
    std::vector<Order> placed[6];
    std::vector<std::jthread> workers;
    for (auto& list : placed) {
        // The seed is drawn here on the main thread, because the generator must not be used by
        // several threads at once.
        workers.emplace_back([&, number = random()] { work(end, unsigned(number), list); });
    }
    int kills = 0, fillings = 0, outages = 0;
    while (steady_clock::now() < end) {
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % 1500));
        if (random() % 2 == 0) {
            share->go_away();
            std::this_thread::sleep_for(300ms);
            share->come_back();
            ++outages;
        }
        // Each round does at least one of the two: without a full disk the program is killed for
        // certain, with one in half of the cases.
        const bool fills = random() % 3 == 0, kills_now = !fills || random() % 2 == 0;
        if (fills) disk.fill();
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % 500));
        if (kills_now) kill();
        // Half of the killed programs start before room is made, so a start can meet a full disk.
        // The rest are started below.
        if (kills_now && random() % 2 == 0) start();
        disk.make_room();
        // Also covers a program that ended by itself, so that each round, and thus the loop, ends
        // with a fresh start if one is needed.
        if (current()->process().has_ended()) start();
        fillings += fills;
        kills += kills_now;
    }
    // Joins the workers. From here on the lists are complete and can be read without a lock.
    workers.clear();
    ASSERT_GT(std::filesystem::space(disk.folder.path()).available, 100'000'000u) << "the results need room";

    // Filled before the checks below, since check_speech places orders again and could add
    // requests.
    std::map<std::string, std::size_t> sent;
    for (const Json& request : services.requests()) {
        if (request["method"] != "POST") continue;
        const std::string text = request["json"].dump();
        const std::size_t begin = text.find('#');
        // Takes the text from the first sign through the next: "一座雪山#12#" gives "#12#". Requests
        // without a mark, such as task queries, are left out.
        if (begin != std::string::npos) ++sent[text.substr(begin, text.find('#', begin + 1) + 1 - begin)];
    }
    std::map<std::string, std::size_t> reached; // orders that the provider got, by model
    for (const auto& list : placed) {
        for (const Order& order : list) {
            SCOPED_TRACE(order.model + " " + order.mark);
            const auto found = sent.find(order.mark);
            const std::size_t count = found == sent.end() ? 0 : found->second;
            order.model == "speaker" ? check_speech(order, count) : check_generation(order, count);
            reached[order.model] += count;
        }
    }
    std::cout << last_number << " requests, " << kills << " kills, the disk full " << fillings << " times, "
              << outages << " outages\n";
    for (const char* model : models) {
        std::cout << model << ": " << reached[model] << " orders\n";
        // Orders that never arrive would pass the checks above, so a run that reached nothing must
        // fail here.
        EXPECT_GT(reached[model], 0u) << "nothing was tried";
    }
    EXPECT_GT(kills, 0);
    EXPECT_GT(fillings, 0);
    EXPECT_EQ(parse_json(current()->get("/api/desktop/activity").body)["pendingJobs"], 0);
}

}
