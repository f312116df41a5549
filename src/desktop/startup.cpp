#include "desktop/startup.h"

#include <cstdlib>
#include <iostream>

#include <dlfcn.h>
#include <linux/close_range.h>
#include <unistd.h>

#include "base/error.h"
#include "base/resources.h"
#include "desktop/close_flow.h"
#include "desktop/instance.h"
#include "desktop/navigation.h"
#include "desktop/page_calls.h"
#include "desktop/release_notes.h"
#include "desktop/state.h"
#include "desktop/stay_awake.h"
#include "desktop/updates.h"
#include "http/proxy.h"
#include "server/end.h"
#include "server/start.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

std::string environment(const char* name)
{
    const char* const value = std::getenv(name);
    return value ? value : "";
}

/// The module with the window lies beside the program.
Shell& open_shell(const fs::path& program)
{
    const std::string module = program.parent_path() / "lumetra_window.so";
    void* const library = ::dlopen(module.c_str(), RTLD_NOW | RTLD_LOCAL);
    void* const make = library ? ::dlsym(library, "make_gtk_shell") : nullptr;
    if (!make) throw InternalError(::dlerror());
    return *reinterpret_cast<decltype(&make_gtk_shell)>(make)(application::name, application::id);
}

/// A text that is no port counts as missing.
std::uint16_t wanted_port()
{
    try {
        return parse_port(environment("LUMETRA_BACKEND_PORT"));
    } catch (const InternalError&) {
        return 0;
    }
}

/// The settings as they lie on disk, or `missing`. The file is never written here.
Json read_settings(const fs::path& path, Json missing, const char* not_an_object)
{
    Json settings = read_json_if_there(path).value_or(std::move(missing));
    if (!settings.is_object()) throw InternalError(not_an_object);
    return settings;
}

void serve(const Program& program)
{
    try {
        serve_program(*program.server, *program.state);
    } catch (const std::exception& error) {
        std::cerr << "本机服务异常：" + describe_for_log(error) + "\n";
    }
}

TraySettings make_tray(NativeState& native)
{
    const auto show = [&native] { native.shell.show_window(); };
    return {
        .menu = {{"打开主窗口", show}, {"退出", [&native] { request_exit(native); }}},
        .on_click = show,
    };
}

WindowSettings make_window(NativeState& native)
{
    const AppState& app = native.app;
    const Json connection{
        {"development", app.development}, {"origin", app.origin}, {"token", app.session_token}};
    const auto may_load = [&native](const std::string& address) { return allow_navigation(native, address); };
    return {
        .address = entry_address(app),
        .script = "window.__LUMETRA__=" + json_value_to_string(connection) + ";",
        .profile = app.app_dir / "web-view",
        .theme = parse_theme(get_json_str(native.appearance.document, "theme")),
        .on_call = [&native](PageCall call) { answer_page_call(native, std::move(call)); },
        .on_close = [&native] { on_window_close(native); },
        .on_navigation = may_load,
        .on_new_window = may_load,
        .on_lost_page = [&app](const std::string& address) { return entry_address(app, address); },
    };
}

/// A desktop that shuts down takes the window's connection with it, and GTK would end the program at that
/// moment. So from now on GTK does nothing any more.
void leave_desktop(Shell& shell)
{
    shell.hide_window();
    shell.post([] {
        while (true) ::pause();
    });
}

/// Everything between the first sign of life and the open window. Runs beside the main loop, which shows how
/// far a copy of the data is.
void start(const std::vector<std::string>& arguments, Shell& shell, SingleInstance& instance)
{
    const fs::path app_dir = resolve_app_dir(option_value(arguments, "--profile"));

    // What went wrong though the program starts. An installation that failed says why by the program that
    // goes on.
    std::vector<std::string> notices;
    if (std::string notice = environment("LUMETRA_NOTICE"); !notice.empty()) notices.push_back(notice);
    ::unsetenv("LUMETRA_NOTICE");
    const auto tell = [&](const std::string& text) {
        tell_standard_error(text);
        notices.push_back(text);
    };

    // All of this lives until the program ends, and so do the threads that use it.
    auto& program = *new Program(prepare_data(
        app_dir, [&](double done) { shell.show_progress("正在复制画布数据，请勿关闭电脑…", done); }, tell));
    open_server(program, wanted_port(), generate_session_token());
    end_on_signals(*program.state, [&shell] { leave_desktop(shell); });
    auto& native = *new NativeState{.app = *program.state, .shell = shell};
    native.arguments.assign(arguments.begin() + 1, arguments.end());
    native.update_source = built_in_update_source();
    native.release_instance = [&instance] { instance.release(); };
    native.storage_settings.document = program.storage;

    Json& appearance = native.appearance.document;
    appearance
        = read_settings(app_dir / "appearance.json", {{"theme", "system"}}, "外观设置无法读取，原文件已保留");
    const std::string theme = get_json_str(appearance, "theme");
    if (theme != "light" && theme != "dark") appearance["theme"] = "system";

    const Json updates
        = read_settings(app_dir / "updates.json", Json::object(), "更新设置格式无效，原文件已保留");
    const bool has_updates = !native.update_source.public_key.empty();
    native.update_state = make_update_state(
        parse_json(resource_text("desktop/release_notes.json")), updates, application::version, has_updates);

    shell.post([&native, &program, has_updates, notices = std::move(notices)] {
        native.shell.open_tray(make_tray(native));
        std::thread(serve, std::cref(program)).detach();
        native.shell.open_window(make_window(native));
        if (has_updates) spawn_startup_update_check(native);
        stay_awake_for_work(native);
        for (const std::string& notice : notices) native.shell.show_error(application::name, notice);
    });
}

/// An installer has put another version in the place of this one.
bool is_replaced()
{
    std::error_code ignored;
    return fs::read_symlink("/proc/self/exe", ignored).native().ends_with(" (deleted)");
}

/// Whoever starts from the menu sees no standard error, so the desktop shows the text as well.
void report_failure(const std::exception& error, Shell* shell)
{
    const std::string what = "画布启动失败：";
    std::cerr << what + describe_for_log(error) + "\n";
    if (shell) shell->notify(application::name, what + describe_error(error));
}

/// Starts the program again in this process. The view's helpers end when their connections close.
[[noreturn]] void start_again(const fs::path& program, const std::vector<std::string>& arguments)
{
    std::vector<char*> values;
    for (const std::string& argument : arguments) values.push_back(const_cast<char*>(argument.c_str()));
    values.push_back(nullptr);
    ::close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    ::execv(program.c_str(), values.data());
    std::_Exit(1);
}

}

int run_desktop(const std::vector<std::string>& arguments)
try {
    // An update replaces the file, and the link then names a deleted one.
    const fs::path program = fs::read_symlink("/proc/self/exe");
    const std::string id = environment("LUMETRA_INSTANCE");
    SingleInstance instance(id.empty() ? application::id : id);
    if (!instance.is_first()) {
        instance.show_first(environment("XDG_ACTIVATION_TOKEN"));
        return 0;
    }

    Shell& shell = open_shell(program);
    http::set_desktop_proxy([&shell](const std::string& origin) { return shell.find_proxy(origin); });
    instance.listen([&](std::string activation) {
        shell.show_window(std::move(activation));
        if (!is_replaced()) return;
        shell.show_notice("新版本已安装", "这个窗口仍是旧版本。“退出”后重新打开，即为新版本。");
    });
    std::thread([&] {
        try {
            start(arguments, shell, instance);
        } catch (const std::exception& error) {
            report_failure(error, &shell);
            std::_Exit(1);
        }
    }).detach();

    if (shell.run() == Shell::End::restart) start_again(program, arguments);
    close_connections();
    std::_Exit(0); // requests may still run; all data survives a kill
} catch (const std::exception& error) {
    report_failure(error, nullptr);
    return 1;
}
