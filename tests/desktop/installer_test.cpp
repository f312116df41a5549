#include <algorithm>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/text.h"
#include "support/places.h"
#include "support/server.h"

namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

/// The installer around a program of three lines, in a home folder with a blank, Chinese characters and a
/// backslash, as users of a company's domain have it.
class Installer : public testing::Test {
protected:
    Installer()
    {
        fs::create_directories(installed.parent_path());
        put_program(folder / "new", "new");
        run("/usr/bin/tar", {"czf", folder / "archive", "-C", folder / "new", "."});
        std::string header = file_text(support::source_dir() + "/packaging/install.sh.in");
        const auto lines = std::ranges::count(header, '\n');
        header = replace_all(header, "###CPACK_HEADER_LENGTH###", std::to_string(lines + 1));
        put_file(folder / "install.sh", header + file_text(folder / "archive"));
    }

    /// It notes that it was started, how, and with what message.
    void put_program(const fs::path& place, const std::string& name) const
    {
        put_file(place / "lumetra",
            "#!/bin/sh\necho \"" + name + " $* ${LUMETRA_NOTICE:-}\" >\"$HOME/started\"\n");
        fs::permissions(place / "lumetra", fs::perms::owner_all);
        put_file(place / "lumetra_window.so", "");
        put_file(place / "packages", "libmissing.so.4 libmissing4\n");
        put_file(place / "system", "Debian GNU/Linux 3.1\n");
        for (const char* script : {"start", "find_fault"}) {
            const fs::path source = fs::path(support::source_dir()) / "packaging" / script;
            fs::copy_file(source, place / script, fs::copy_options::overwrite_existing);
        }
    }

    /// A program of the machine that the scripts find before the real one.
    void put_tool(const std::string& name, const std::string& script) const
    {
        put_file(folder / "tools" / name, "#!/bin/sh\n" + script + "\n");
        fs::permissions(folder / "tools" / name, fs::perms::owner_all);
    }

    int run(const std::string& program, std::vector<std::string> arguments) const
    {
        const std::string path = "PATH=" + (folder / "tools").string() + ":/usr/bin:/bin";
        return support::Process(
            program, std::move(arguments), {"HOME=" + home.string(), "XDG_DATA_HOME=", path})
            .wait();
    }
    int install() const { return run("/bin/sh", {folder / "install.sh", "--profile", "a b"}); }

    TemporaryFolder folder;
    const fs::path home = folder / R"(OFFICE\ada 我 的)";
    const fs::path installed = home / ".local/lib/lumetra";
};

TEST_F(Installer, ReplacesTheProgramAndStartsIt)
{
    for (int time = 0; time < 2; ++time) {
        EXPECT_EQ(install(), 0);
        EXPECT_EQ(file_text(home / "started"), "new --profile a b \n");
        put_program(installed, "old");
        put_file(installed / "left-over", "");
        fs::remove(home / "started");
    }
    EXPECT_EQ(install(), 0);
    EXPECT_FALSE(fs::exists(installed / "left-over"));
    EXPECT_EQ(std::distance(fs::directory_iterator(installed.parent_path()), {}), 1);
    EXPECT_THAT(file_text(home / ".local/share/applications/lumetra.desktop"),
        HasSubstr(R"(Exec=sh -c "exec \\"\\$HOME/.local/lib/lumetra/start\\"")"));
}

TEST_F(Installer, StartsTheOldProgramWhenTheNewOneCannotRun)
{
    put_program(installed, "old");
    put_tool("ldd", "echo 'libmissing.so.4 => not found'");
    EXPECT_EQ(install(), 0);
    EXPECT_THAT(file_text(home / "started"),
        AllOf(StartsWith("old --profile a b 缺少运行所需的软件包，请先安装：sudo apt install libmissing4 \n"),
            HasSubstr("此安装包为 Debian GNU/Linux 3.1 制作，本机是 ")));

    fs::resize_file(folder / "install.sh", fs::file_size(folder / "install.sh") - 100);
    EXPECT_EQ(install(), 0);
    EXPECT_EQ(file_text(home / "started"), "old --profile a b 安装包无法解压，请检查磁盘空间后重试\n");
    EXPECT_EQ(std::distance(fs::directory_iterator(installed.parent_path()), {}), 1);

    fs::remove_all(installed);
    EXPECT_EQ(install(), 1) << "there is none to start";
}

TEST_F(Installer, TheMenuEntryTellsWhatAnUpgradeOfTheSystemHasTakenAway)
{
    put_program(installed, "installed");
    put_tool("notify-send", "echo \"$*\" >\"$HOME/told\"");
    EXPECT_EQ(run(installed / "start", {"--profile", "a b"}), 0);
    EXPECT_EQ(file_text(home / "started"), "installed --profile a b \n");

    put_tool("ldd", "echo 'libmissing.so.4 => not found'");
    put_file(installed / "lumetra", "#!/bin/sh\nexit 127\n");
    EXPECT_EQ(run(installed / "start", {}), 127);
    EXPECT_THAT(file_text(home / "told"), HasSubstr("sudo apt install libmissing4"));
}

}
