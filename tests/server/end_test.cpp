/*
 * Ends the real program by signals while a picture is still on its way and looks at its exit code,
 * its journal and the requests that reached the picture service. Each of these tests starts with
 * order_slowly, which returns only when the service has the order, so that the signal or the full
 * disk meets work that is under way. The last test needs no order: it forks a small server and
 * checks that its port is free after it has ended.
 */
#include "server/end.h"

#include <csignal>
#include <future>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "http/server.h"
#include "support/generation.h"
#include "support/small_disk.h"
#include "support/wait.h"

namespace {

using namespace std::chrono_literals;
using support::wait_until;

struct End : testing::Test {
    /// Orders a picture that takes its time, and comes back when the service has the order.
    static std::future<void> order_slowly(support::Studio& studio, int milliseconds)
    {
        Json slow = support::picture_answer(encode_png(Image(40, 30, 0x336699FF)));
        slow["delayMs"] = milliseconds;
        studio.services.answer(slow);
        // The thread uses the studio by reference. The future waits for it when destroyed, so
        // callers must declare the future after the studio.
        auto order = std::async(std::launch::async, [&] {
            try {
                studio.generate({{"clientRequestId", "r1"}, {"quantity", "2"}});
            } catch (const http::CallError&) {
                // The program has ended before it could answer.
            }
        });
        wait_until([&] { return studio.services.requests().size() == 1; });
        return order;
    }
};

TEST_F(End, ASignalLetsPaidAnswersArriveAndOrdersNothingMore)
{
    support::Studio studio;
    const auto order = order_slowly(studio, 1500);
    support::Process& program = studio.server->process();
    ::kill(program.id(), SIGTERM);
    ::kill(program.id(), SIGHUP); // a logout sends both
    EXPECT_EQ(program.wait(), 0) << program.errors();

    // The first signal lets the one picture under way arrive, so of a quantity of 2 the journal
    // shows one output, and the service has seen one request.
    const Json journal = studio.journal("r1");
    EXPECT_EQ(journal["outputs"].size(), 1u) << journal;
    EXPECT_EQ(journal["nativeSubmissionIndices"], Json({0})) << "the second picture was not ordered any more";
    EXPECT_EQ(studio.services.requests().size(), 1u);
}

TEST_F(End, ASecondSignalEndsAtOnce)
{
    support::Studio studio;
    const auto order = order_slowly(studio, 60'000);
    support::Process& program = studio.server->process();
    const auto start = std::chrono::steady_clock::now();
    ::kill(program.id(), SIGINT);
    // Long enough to show that one signal alone does not end the program while the answer is still
    // due.
    std::this_thread::sleep_for(700ms);
    EXPECT_FALSE(program.has_ended());
    ::kill(program.id(), SIGINT);
    // The shell's way to report a signal: 128 + 2 = 130. The limit of 10 s is far below the 60 s
    // of the answer, so the program cannot have waited for it.
    EXPECT_EQ(program.wait(), 128 + SIGINT);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
}

TEST_F(End, WritesWhatTheDiskDidNotTakeBefore)
{
    const support::SmallDisk disk(200);
    if (!disk.is_there) GTEST_SKIP() << "this user cannot mount a disk";
    support::Studio studio(disk.folder / "profile");
    auto order = order_slowly(studio, 1000);
    // Filled only after the order has been accepted, so that it is the output which finds no room.
    disk.fill();
    // Without this wait, room could be made before the writing has failed.
    order.get();
    EXPECT_EQ(studio.journal("r1")["outputs"], Json::array());
    disk.make_room();
    ::kill(studio.server->process().id(), SIGTERM);
    studio.server->process().wait();
    EXPECT_EQ(studio.journal("r1")["outputs"].size(), 1u);
}

TEST_F(End, LeavesThePortFreeThoughAThreadHangs)
{
    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    std::uint16_t port = 0;
    const pid_t program = ::fork();
    if (program == 0) {
        const http::Server server(0);
        port = server.port();
        [[maybe_unused]] const ssize_t told = ::write(pipe[1], &port, sizeof port);
        // Keeps all open that the program has open, as a thread does that the system cannot end.
        if (::syscall(SYS_clone, CLONE_FILES | SIGCHLD, 0, 0, 0, 0) == 0) {
            ::sleep(2);
            ::_exit(0);
        }
        // The clone shares the table of descriptors and sleeps for 2 s, so the end of this process
        // alone would leave the listening socket open.
        close_connections();
        ::_exit(0);
    }
    // Blocks until the child listens and has told its port.
    ASSERT_EQ(::read(pipe[0], &port, sizeof port), ssize_t(sizeof port));
    // Not 0, so that a waitpid that fails is not taken for a clean end.
    int status = -1;
    ::waitpid(program, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_NO_THROW(http::Server{port});
    for (const int end : pipe) ::close(end);
}

}
