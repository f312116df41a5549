#include "desktop/updates.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/hash.h"
#include "desktop/signature.h"
#include "support/desktop.h"
#include "support/server.h"

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

struct UpdatesTest : support::Desktop, testing::Test {
    UpdatesTest()
    {
        const std::string certificate = services.secure_environment().front();
        ::setenv("SSL_CERT_FILE", certificate.substr(certificate.find('=') + 1).c_str(), 1);
        run({"-G", "-W", "-p", keys / "public", "-s", keys / "secret"});
        native.update_source = {{services.secure_origin() + "/none", services.secure_origin() + "/feed"},
            base64_encode(file_text(keys / "public"))};
        native.update_state
            = {{"enabled", true}, {"version", "0.1.18"}, {"phase", "idle"}, {"autoDownload", true}};
        native.release_instance = [this] { ++releases; };
    }
    ~UpdatesTest() { ::unsetenv("SSL_CERT_FILE"); }

    static void run(std::vector<std::string> arguments)
    {
        support::Process minisign("/usr/bin/minisign", std::move(arguments));
        ASSERT_EQ(minisign.wait(), 0) << minisign.errors();
    }

    std::string sign(const std::string& package, const std::string& comment) const
    {
        put_file(keys / "package", package);
        run({"-S", "-W", "-s", keys / "secret", "-m", keys / "package", "-x", keys / "signature", "-t",
            comment});
        return base64_encode(file_text(keys / "signature"));
    }

    void offer(const std::string& version, const std::string& url, const std::string& signature)
    {
        services.answer({{"path", "/none"}, {"status", 500}});
        services.answer({{"path", "/feed"},
            {"json",
                {{"version", version},
                    {"platforms", {{application::platform, {{"url", url}, {"signature", signature}}}}}}}});
    }

    std::vector<std::string> phases() const
    {
        std::vector<std::string> phases;
        for (const auto& [event, state] : shell.events()) {
            const auto phase = state["phase"].get<std::string>();
            if (phases.empty() || phases.back() != phase) phases.push_back(phase);
        }
        return phases;
    }

    support::AiServices services;
    TemporaryFolder keys;
    const std::string package_url = services.secure_origin() + "/package";
    // Notes with which arguments it was started.
    const std::string package = "#!/bin/sh\necho \"$*\" >\"$(dirname \"$0\")/started\"\n";
    int releases = 0;
};

TEST_F(UpdatesTest, ANewerVersionIsFoundDownloadedCheckedAndStarted)
{
    offer("0.2.0", package_url, sign(package, "version:0.2.0"));
    services.answer({{"path", "/package"}, {"text", package}});
    const Json state = act("checkForUpdates");
    EXPECT_THAT(phases(), ElementsAre("checking", "available", "downloading", "downloaded"));
    EXPECT_EQ(state["targetVersion"], "0.2.0");
    EXPECT_EQ(state["percent"], 100);
    EXPECT_EQ(state["total"], package.size());
    EXPECT_EQ(act("checkForUpdates"), state) << "a package that is ready stays";

    native.arguments = {"--profile", "a b"};
    install_update(native);
    const fs::path started = app.app_dir / "updates/started";
    for (int i = 0; i < 1000 && file_text(started).empty(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_EQ(file_text(started), "--profile a b\n");
    EXPECT_EQ(releases, 1);

    put_file(app.app_dir / "updates/installer", package + "#");
    EXPECT_EQ(error_of([&] { install_update(native); }), "更新包签名无效，已停止更新");
    EXPECT_EQ(releases, 1);
}

TEST_F(UpdatesTest, WhatIsNotAsSignedIsRefused)
{
    const std::string good = sign(package, "built today version:0.2.0"),
                      other = sign(package, "version:0.1.19");
    const std::string& key = native.update_source.public_key;
    EXPECT_EQ(error_of([&] { verify_package(package, good, key, "0.2.0"); }), "");
    const auto refused = [&](const std::string& bytes, const std::string& signature) {
        return error_of([&] { verify_package(bytes, signature, key, "0.2.0"); })
            == "更新包签名无效，已停止更新";
    };
    EXPECT_TRUE(refused(package + " ", good));
    EXPECT_TRUE(refused(package, other)) << "an older package under the name of a newer one";
    std::string renamed = *base64_decode(other);
    renamed.replace(renamed.find("0.1.19"), 6, "0.2.00").replace(renamed.find("0.2.00"), 6, "0.2.0 ");
    EXPECT_TRUE(refused(package, base64_encode(renamed))) << "the comment is signed, too";
    EXPECT_TRUE(refused(package, ""));
    EXPECT_TRUE(refused(package, "????"));
    EXPECT_TRUE(refused(package, base64_encode("a\nb\nc\nd")));

    offer("0.2.0", package_url, other);
    services.answer({{"path", "/package"}, {"text", package}});
    EXPECT_EQ(refusal("checkForUpdates"), "更新包签名无效，已停止更新");
    EXPECT_THAT(phases(), ElementsAre("checking", "available", "downloading", "error"));
    EXPECT_FALSE(fs::exists(app.app_dir / "updates/installer"));
}

TEST_F(UpdatesTest, OffersThatCannotBeUsedShowInTheState)
{
    EXPECT_EQ(refusal("downloadUpdate"), "请先检查更新");
    EXPECT_EQ(refusal("installUpdate"), "更新尚未下载完成");
    EXPECT_TRUE(shell.events().empty());

    offer("0.1.18", package_url, "x");
    EXPECT_EQ(act("checkForUpdates")["phase"], "idle") << "not newer";
    offer("0.2.0", "http://127.0.0.1/package", "x");
    EXPECT_EQ(refusal("checkForUpdates"), "更新包必须使用 HTTPS 并提供有效签名");
    offer("0.2.0", package_url, " ");
    EXPECT_EQ(refusal("checkForUpdates"), "更新包必须使用 HTTPS 并提供有效签名");
    EXPECT_EQ(act("updateInfo")["error"], "更新包必须使用 HTTPS 并提供有效签名");

    EXPECT_EQ(act("setAutoDownload", false)["autoDownload"], false);
    offer("0.2.0", package_url, "x");
    EXPECT_EQ(act("checkForUpdates")["phase"], "available");
    services.answer({{"path", "/package"}, {"status", 404}});
    EXPECT_EQ(refusal("setAutoDownload", true), "Download request failed with status: 404 Not Found");
    EXPECT_EQ(act("updateInfo")["phase"], "error");

    native.update_state["enabled"] = false;
    EXPECT_THAT(refusal("checkForUpdates"), HasSubstr("尚未配置更新签名公钥"));
}

TEST_F(UpdatesTest, SettingsKeepWhatElseIsInTheirFile)
{
    put_file(app.app_dir / "updates.json", R"({"later":1})");
    act("setAutoDownload", false);
    EXPECT_EQ(act("acknowledgeUpdate")["showWhatsNew"], false);
    EXPECT_EQ(file_text(app.app_dir / "updates.json"),
        R"({"autoDownload":false,"lastSeenVersion":"0.1.18","later":1})");

    put_file(app.app_dir / "updates.json", "[]");
    const std::size_t events = shell.events().size();
    EXPECT_EQ(refusal("acknowledgeUpdate"), "更新设置格式无效，原文件已保留");
    EXPECT_EQ(file_text(app.app_dir / "updates.json"), "[]");
    EXPECT_EQ(shell.events().size(), events);
}

}
