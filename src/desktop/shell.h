#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// What the program needs of the desktop: a window with a web view, dialogs, a tray icon. The part that
/// speaks to GTK is a module of its own (gtk/), which the program opens when a window is wanted. This header
/// is all that both sides share, so it includes nothing of the program. Texts are UTF-8.

/// Text of any size that is handed on without copying it.
struct SharedText {
    std::string_view text;
    std::shared_ptr<const void> owner;
};

/// One call of the page through `window.lumetraShell.invoke`.
struct PageCall {
    std::string page; // the address that the window showed when the call arrived
    std::string command;
    std::string arguments; // JSON text
    /// The content of a file, which the page sends as a text under "base64". It can be hundreds of megabytes,
    /// so it travels beside the arguments; they hold an empty text in its place.
    SharedText base64;

    /// Exactly one of them, once, from any thread: the page gets a JSON value or an Error with the text.
    std::function<void(std::string json)> answer;
    std::function<void(std::string message)> refuse;
};

enum class Theme { system, light, dark };

struct WindowSettings {
    std::string address;
    std::string script; // runs in the program's own pages before anything else
    std::filesystem::path profile; // cookies and storage of the page
    Theme theme = Theme::system;

    // All of these are called on the main thread and must not wait.
    std::function<void(PageCall call)> on_call;
    /// The user asked to close the window. It stays open until hide_window() or exit().
    std::function<void()> on_close;
    /// True: the view loads the address. Asked for frames, too.
    std::function<bool(const std::string& address)> on_navigation;
    /// A link or a script wants a new window. None is ever opened; true loads the address in this one.
    std::function<bool(const std::string& address)> on_new_window;
    /// The page's process has ended while it showed `address`. Says what is loaded in its place.
    std::function<std::string(const std::string& address)> on_lost_page;
};

struct TraySettings {
    struct Item {
        std::string label;
        std::function<void()> on_choice;
    };
    std::vector<Item> menu;
    std::function<void()> on_click; // the left button
};

struct Question {
    std::string title;
    std::string text;
    std::string yes;
    std::string no;
};

class Shell {
public:
    virtual ~Shell() = default;

    // --- from any thread; none of these waits ---

    /// Runs `work` on the main thread, in the order of the calls.
    virtual void post(std::function<void()> work) = 0;

    /// Shows the main window and brings it to the front. Nothing happens before open_window().
    /// `activation` is the desktop's permission to take the focus, if another program handed one over.
    virtual void show_window(std::string activation = {}) = 0;
    virtual void hide_window() = 0;
    virtual void load(std::string address) = 0;
    virtual void set_theme(Theme theme) = 0;
    /// Calls the page's listeners of `event` with a JSON value. Events arrive in the order of the calls.
    virtual void send_event(std::string event, std::string json) = 0;
    /// Messages with one button. They belong to the main window when it is open.
    virtual void show_error(std::string title, std::string text) = 0;
    virtual void show_notice(std::string title, std::string text) = 0;
    /// A message of the desktop, seen without a window.
    virtual void notify(std::string title, std::string text) = 0;
    /// False while no panel of the desktop shows tray icons: a hidden window could not be brought back.
    virtual bool has_tray() = 0;

    /// End run(), and with it the program, whatever is still running.
    virtual void exit() = 0;
    virtual void restart() = 0;

    // --- from any thread but the main one; these wait for the user or the desktop ---

    /// True only when the user chose `yes`. Belongs to the main window.
    virtual bool ask(const Question& question) = 0;
    /// Nothing when the user closed the dialog.
    virtual std::optional<std::filesystem::path> choose_folder(
        const std::string& title, const std::filesystem::path& start)
        = 0;
    /// Where to save a file. Asks before an existing one is chosen.
    virtual std::optional<std::filesystem::path> choose_file(
        const std::filesystem::path& folder, const std::string& name)
        = 0;
    /// False when the default browser cannot be started.
    virtual bool open_in_browser(const std::string& address) = 0;

    /// While it is on, the computer does not fall asleep by itself.
    virtual void keep_awake(bool on) = 0;
    /// The proxy that the desktop's settings name for an address; empty for none.
    virtual std::string find_proxy(const std::string& address) = 0;

    // --- at the start, on the main thread ---

    virtual void open_window(WindowSettings settings) = 0;
    virtual void open_tray(TraySettings settings) = 0;
    /// A small window for a start that takes long; open_window() closes it. `done` is between 0 and 1.
    virtual void show_progress(std::string text, double done) = 0;

    enum class End { exit, restart };
    /// Handles events until the program is to end.
    virtual End run() = 0;
};

/// The module's only symbol: makes the shell, once, on the main thread. Throws std::runtime_error when there
/// is no display. `name` is the program's name for the user, `id` the one of its desktop entry.
extern "C" Shell* make_gtk_shell(const char* name, const char* id);
