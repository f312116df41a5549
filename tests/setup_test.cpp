/*
 * Runs copies of the setup scripts in a temporary folder whose bin directory comes first in PATH,
 * so stubs answer in place of the system's package tools. The apt-get stub logs its arguments
 * beside itself. The tests judge a run by its exit status and by that log.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "support/places.h"
#include "support/server.h"

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

/// scripts/setup on a machine that lacks some packages. Nothing is installed.
class Setup : public testing::Test {
protected:
    Setup()
    {
        fs::copy(fs::path(support::source_dir()) / "scripts", folder_ / "scripts");
        put_file(folder_ / "web/package-lock.json", "{}");
        put_file(folder_ / "web/node_modules/.installed", "{}");
        put_program("node", "");
        // exec replaces the stub's shell, so the caller of sudo becomes the parent of apt-get, and
        // $PPID there names the caller.
        put_program("sudo", R"(exec "$@")");
        // Looks at the fourth argument only. Silence makes cmake, xvfb and ibus count as missing.
        put_program("dpkg-query", R"(case "$4" in cmake|xvfb|ibus) ;; *) echo installed ;; esac)");
        // A --print-uris query leaves before the log is written, so the log holds only the other
        // calls.
        put_program("apt-get",
            R"(case "$*" in *--print-uris*) echo "'a' a.deb 2000000 b"; exit ;; esac
            echo "$@" >>"$0.log"
            if [ -n "$INTERRUPTED" ]; then kill -INT $PPID; fi)"); // and ends as if all were well
    }

    void put_program(const std::string& name, const std::string& script)
    {
        const fs::path path = folder_ / "bin" / name;
        put_file(path, "#!/bin/sh\n" + script + "\n");
        fs::permissions(path, fs::perms::owner_all);
    }

    /// The exit status.
    int run(std::vector<std::string> arguments, std::vector<std::string> environment = {},
        const char* script = "scripts/setup")
    {
        // A log left by the run before would satisfy the next check.
        fs::remove(log_);
        environment.push_back("PATH=" + (folder_ / "bin").string() + ":/usr/bin:/bin");
        return support::Process(folder_ / script, std::move(arguments), std::move(environment)).wait();
    }

    const TemporaryFolder folder_;
    const fs::path log_ = folder_ / "bin/apt-get.log";
};

TEST_F(Setup, InstallsWhatIsMissingForTheGivenPurpose)
{
    const std::string install = "install -y -qq --no-install-recommends ";
    EXPECT_EQ(run({}), 0);
    // The " -o " right after cmake shows that no other package was asked for.
    EXPECT_THAT(file_text(log_), HasSubstr(install + "cmake -o "));
    EXPECT_EQ(run({"tests", "ibus"}), 0);
    EXPECT_THAT(file_text(log_), HasSubstr(install + "cmake xvfb ibus -o "));
}

TEST_F(Setup, StopsWhenItIsInterruptedOrStartedAsRootForAUser)
{
    // 130 is 128 plus 2, the number of SIGINT. The stub itself ends with 0, so only the signal can
    // tell the script to stop.
    EXPECT_EQ(run({}, {"INTERRUPTED=1"}), 130);
    EXPECT_THAT(file_text(log_), Not(HasSubstr("install")));
    if (::getuid() == 0) {
        EXPECT_EQ(run({}, {"SUDO_USER=anna"}, "scripts/run"), 1);
        EXPECT_FALSE(fs::exists(log_));
    }
}

}
