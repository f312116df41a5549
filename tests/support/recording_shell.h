#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "base/json.h"
#include "desktop/shell.h"

namespace support {

/// A shell without a screen: notes what it is told, as lines such as "set_theme dark", and answers dialogs as
/// the test says. Work for the main thread runs at once, on the calling thread.
class RecordingShell : public Shell {
public:
    // What the user does.
    std::function<bool(const Question&)> on_question = [](const Question&) { return false; };
    std::optional<std::filesystem::path> chosen_folder;
    std::optional<std::filesystem::path> chosen_file;
    bool tray = true;
    bool browser = true;
    /// What the page does with an event.
    std::function<void(const std::string& event, const Json& payload)> on_event;

    std::vector<std::string> calls() const
    {
        const std::lock_guard lock(mutex_);
        return calls_;
    }
    std::vector<std::pair<std::string, Json>> events() const
    {
        const std::lock_guard lock(mutex_);
        return events_;
    }
    /// Waits until `call` was noted; false after ten seconds.
    bool wait_for(const std::string& call) const
    {
        std::unique_lock lock(mutex_);
        return changed_.wait_for(
            lock, std::chrono::seconds(10), [&] { return std::ranges::find(calls_, call) != calls_.end(); });
    }

    void post(std::function<void()> work) override { work(); }
    void show_window(std::string) override { note("show_window"); }
    void hide_window() override { note("hide_window"); }
    void load(std::string address) override { note("load " + address); }
    void set_theme(Theme theme) override
    {
        constexpr const char* names[] = {"system", "light", "dark"};
        note(std::string("set_theme ") + names[static_cast<int>(theme)]);
    }
    void send_event(std::string event, std::string json) override
    {
        const Json payload = Json::parse(json);
        {
            const std::lock_guard lock(mutex_);
            events_.emplace_back(event, payload);
        }
        if (on_event) on_event(event, payload);
    }
    void show_error(std::string title, std::string text) override
    {
        note("show_error " + title + ": " + text);
    }
    void show_notice(std::string title, std::string text) override
    {
        note("show_notice " + title + ": " + text);
    }
    void notify(std::string title, std::string text) override { note("notify " + title + ": " + text); }
    bool has_tray() override { return tray; }
    void keep_awake(bool on) override { note(on ? "keep_awake" : "let_sleep"); }
    void exit() override { note("exit"); }
    void restart() override { note("restart"); }

    bool ask(const Question& question) override
    {
        note("ask " + question.title);
        return on_question(question);
    }
    std::optional<std::filesystem::path> choose_folder(
        const std::string& title, const std::filesystem::path& start) override
    {
        note("choose_folder " + title + " " + start.string());
        return chosen_folder;
    }
    std::optional<std::filesystem::path> choose_file(
        const std::filesystem::path& folder, const std::string& name) override
    {
        note("choose_file " + (folder / name).string());
        return chosen_file;
    }
    bool open_in_browser(const std::string& address) override
    {
        note("open_in_browser " + address);
        return browser;
    }

    std::string find_proxy(const std::string&) override { return {}; }

    void open_window(WindowSettings settings) override { note("open_window " + settings.address); }
    void open_tray(TraySettings) override { note("open_tray"); }
    void show_progress(std::string text, double) override { note("show_progress " + text); }
    End run() override { return End::exit; }

private:
    void note(std::string call)
    {
        const std::lock_guard lock(mutex_);
        calls_.push_back(std::move(call));
        changed_.notify_all();
    }

    mutable std::mutex mutex_;
    mutable std::condition_variable changed_;
    std::vector<std::string> calls_;
    std::vector<std::pair<std::string, Json>> events_;
};

}
