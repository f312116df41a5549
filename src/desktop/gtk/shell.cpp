#include "desktop/shell.h"

#include <future>
#include <mutex>
#include <utility>

#include "desktop/gtk/dialogs.h"
#include "desktop/gtk/display.h"
#include "desktop/gtk/environment.h"
#include "desktop/gtk/glib.h"
#include "desktop/gtk/icons.h"
#include "desktop/gtk/proxy.h"
#include "desktop/gtk/sleep_lock.h"
#include "desktop/gtk/theme.h"
#include "desktop/gtk/tray.h"
#include "desktop/gtk/web_view.h"

namespace {

namespace fs = std::filesystem;

constexpr int width = 1440;
constexpr int height = 940;
constexpr int least_width = 1080;
constexpr int least_height = 720;

class GtkShell : public Shell {
public:
    GtkShell(const char* name, const char* id)
        : name_(name)
        , tray_(name, id)
    {
    }

    void post(std::function<void()> work) override { on_main_thread(std::move(work)); }

    void show_window(std::string activation) override
    {
        post([this, activation = std::move(activation)] {
            if (!window_) return;
            if (!activation.empty()) gtk_window_set_startup_id(window_, activation.c_str());
            gtk_widget_show(GTK_WIDGET(window_));
            gtk_window_present(window_);
            view_->wake();
        });
    }

    void hide_window() override
    {
        post([this] {
            if (!window_) return;
            gtk_widget_hide(GTK_WIDGET(window_));
            gdk_display_flush(gdk_display_get_default()); // the loop may not come to it any more
        });
    }

    void load(std::string address) override
    {
        post([this, address = std::move(address)] {
            if (view_) view_->load(address);
        });
    }

    void set_theme(Theme theme) override
    {
        post([this, theme] { theme_.set(theme); });
    }

    void send_event(std::string event, std::string json) override
    {
        post([this, event = std::move(event), json = std::move(json)] {
            if (view_) view_->send_event(event, json);
        });
    }

    void show_error(std::string title, std::string text) override
    {
        tell(GTK_MESSAGE_ERROR, std::move(title), std::move(text));
    }

    void show_notice(std::string title, std::string text) override
    {
        tell(GTK_MESSAGE_INFO, std::move(title), std::move(text));
    }

    void notify(std::string title, std::string text) override
    {
        const Owned<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
        if (!bus) return;
        constexpr const char* service = "org.freedesktop.Notifications";
        // The program may end right after this, so the call has to be out. A desktop that hangs is not waited
        // for.
        const OwnedVariant answer(g_dbus_connection_call_sync(bus.get(), service,
            "/org/freedesktop/Notifications", service, "Notify",
            g_variant_new("(susss@as@a{sv}i)", name_.c_str(), 0, "dialog-error", title.c_str(), text.c_str(),
                g_variant_new_strv(nullptr, 0), g_variant_new_array(G_VARIANT_TYPE("{sv}"), nullptr, 0), -1),
            nullptr, G_DBUS_CALL_FLAGS_NONE, 2000, nullptr, nullptr));
    }

    bool has_tray() override { return tray_.is_shown(); }

    void keep_awake(bool on) override
    {
        const std::lock_guard lock(sleep_mutex_);
        if (on)
            sleep_lock_.take(name_, "正在等待 AI 服务的结果");
        else
            sleep_lock_.release();
    }

    void exit() override { leave(End::exit); }
    void restart() override { leave(End::restart); }

    bool ask(const Question& question) override
    {
        return wait<bool>([&](std::function<void(bool)> done) {
            GtkWidget* const dialog
                = make_message(window_, GTK_MESSAGE_WARNING, question.title, question.text);
            gtk_dialog_add_buttons(GTK_DIALOG(dialog), question.yes.c_str(), GTK_RESPONSE_YES,
                question.no.c_str(), GTK_RESPONSE_NO, nullptr);
            gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_NO);
            on_response(dialog, [dialog, done](int response) {
                gtk_widget_destroy(dialog);
                done(response == GTK_RESPONSE_YES);
            });
            gtk_widget_show(dialog);
        });
    }

    std::optional<fs::path> choose_folder(const std::string& title, const fs::path& start) override
    {
        return choose(GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER, title.c_str(), "选择", start, {});
    }

    std::optional<fs::path> choose_file(const fs::path& folder, const std::string& name) override
    {
        return choose(GTK_FILE_CHOOSER_ACTION_SAVE, nullptr, "保存", folder, name);
    }

    bool open_in_browser(const std::string& address) override
    {
        return g_app_info_launch_default_for_uri(address.c_str(), nullptr, nullptr);
    }

    std::string find_proxy(const std::string& address) override { return find_desktop_proxy(address); }

    void open_window(WindowSettings settings) override
    {
        if (progress_) gtk_widget_destroy(std::exchange(progress_, nullptr));
        theme_.set(settings.theme);
        const auto on_close = settings.on_close;
        const std::string address = settings.address;
        view_ = std::make_unique<WebView>(std::move(settings));

        window_ = GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL));
        gtk_window_set_title(window_, name_.c_str());
        gtk_window_set_default_size(window_, width, height);
        GdkGeometry least{};
        least.min_width = least_width;
        least.min_height = least_height;
        gtk_window_set_geometry_hints(window_, nullptr, &least, GDK_HINT_MIN_SIZE);
        gtk_container_add(GTK_CONTAINER(window_), view_->widget());
        on_close_ = on_close;
        g_signal_connect(window_, "delete-event",
            callback<[](GtkWidget*, GdkEvent*, GtkShell* self) -> gboolean {
                self->on_close_();
                return TRUE;
            }>(),
            this);
        g_signal_connect(view_->widget(), "notify::title",
            callback<[](WebKitWebView* view, GParamSpec*, GtkShell* self) {
                const char* const title = webkit_web_view_get_title(view);
                gtk_window_set_title(self->window_, title && *title ? title : self->name_.c_str());
            }>(),
            this);
        view_->load(address);
        gtk_widget_show_all(GTK_WIDGET(window_));
        gtk_widget_grab_focus(view_->widget());
    }

    void open_tray(TraySettings settings) override { tray_.open(std::move(settings)); }

    void show_progress(std::string text, double done) override
    {
        post([this, text = std::move(text), done] {
            if (window_) return;
            if (!progress_) make_progress_window();
            gtk_label_set_text(progress_text_, text.c_str());
            gtk_progress_bar_set_fraction(progress_bar_, done);
        });
    }

    End run() override
    {
        gtk_main();
        return end_;
    }

private:
    void tell(GtkMessageType type, std::string title, std::string text)
    {
        post([this, type, title = std::move(title), text = std::move(text)] {
            GtkWidget* const dialog = make_message(window_, type, title, text);
            gtk_dialog_add_button(GTK_DIALOG(dialog), "知道了", GTK_RESPONSE_CLOSE);
            g_signal_connect(dialog, "response", G_CALLBACK(gtk_widget_destroy), nullptr);
            gtk_widget_show(dialog);
        });
    }

    void leave(End end)
    {
        hide_window(); // a thread that hangs on a network share would keep it on the screen
        post([this, end] {
            end_ = end;
            gtk_main_quit();
        });
    }

    /// Runs `work` on the main thread and waits until it calls the function that it is given.
    template <class T>
    T wait(const std::function<void(std::function<void(T)> done)>& work)
    {
        std::promise<T> result;
        post([&] { work([&](T value) { result.set_value(std::move(value)); }); });
        return result.get_future().get();
    }

    std::optional<fs::path> choose(GtkFileChooserAction action, const char* title, const char* accept,
        const fs::path& folder, const std::string& name)
    {
        using Chosen = std::optional<fs::path>;
        return wait<Chosen>([&](std::function<void(Chosen)> done) {
            GtkFileChooserNative* const dialog
                = gtk_file_chooser_native_new(title, window_, action, accept, "取消");
            GtkFileChooser* const chooser = GTK_FILE_CHOOSER(dialog);
            gtk_native_dialog_set_modal(GTK_NATIVE_DIALOG(dialog), TRUE);
            gtk_file_chooser_set_do_overwrite_confirmation(chooser, TRUE);
            gtk_file_chooser_set_create_folders(chooser, TRUE);
            if (!folder.empty()) gtk_file_chooser_set_current_folder(chooser, folder.c_str());
            if (!name.empty()) gtk_file_chooser_set_current_name(chooser, name.c_str());
            on_response(dialog, [dialog, done](int response) {
                const OwnedText file(gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(dialog)));
                gtk_native_dialog_hide(GTK_NATIVE_DIALOG(dialog));
                g_object_unref(dialog);
                done(response == GTK_RESPONSE_ACCEPT && file ? Chosen(file.get()) : std::nullopt);
            });
            gtk_native_dialog_show(GTK_NATIVE_DIALOG(dialog));
        });
    }

    void make_progress_window()
    {
        progress_ = gtk_window_new(GTK_WINDOW_TOPLEVEL);
        GtkWidget* const box = gtk_box_new(GTK_ORIENTATION_VERTICAL, 12);
        progress_text_ = GTK_LABEL(gtk_label_new(nullptr));
        progress_bar_ = GTK_PROGRESS_BAR(gtk_progress_bar_new());
        gtk_container_set_border_width(GTK_CONTAINER(progress_), 24);
        gtk_container_add(GTK_CONTAINER(box), GTK_WIDGET(progress_text_));
        gtk_container_add(GTK_CONTAINER(box), GTK_WIDGET(progress_bar_));
        gtk_container_add(GTK_CONTAINER(progress_), box);
        gtk_window_set_title(GTK_WINDOW(progress_), name_.c_str());
        gtk_window_set_default_size(GTK_WINDOW(progress_), 420, -1);
        gtk_window_set_resizable(GTK_WINDOW(progress_), FALSE);
        gtk_window_set_deletable(GTK_WINDOW(progress_), FALSE);
        gtk_window_set_position(GTK_WINDOW(progress_), GTK_WIN_POS_CENTER);
        // Its keys would close it all the same.
        g_signal_connect(progress_, "delete-event", G_CALLBACK(gtk_true), nullptr);
        gtk_widget_show_all(progress_);
    }

    const std::string name_;
    ThemeSwitch theme_;
    Tray tray_;
    std::mutex sleep_mutex_; // of sleep_lock_
    SleepLock sleep_lock_;
    std::unique_ptr<WebView> view_;
    GtkWindow* window_ = nullptr;
    std::function<void()> on_close_;
    GtkWidget* progress_ = nullptr;
    GtkLabel* progress_text_ = nullptr;
    GtkProgressBar* progress_bar_ = nullptr;
    End end_ = End::exit;
};

}

Shell* make_gtk_shell(const char* name, const char* id)
{
    prepare_environment();
    g_set_prgname(id);
    g_set_application_name(name);
    if (!gtk_init_check(nullptr, nullptr))
        throw std::runtime_error("无法打开显示器，没有桌面时请使用 --headless");
    choose_input_module();
    outlive_display();
    follow_proxy_settings();

    GList* icons = nullptr;
    const std::vector<Owned<GdkPixbuf>> sizes = load_icons();
    for (const Owned<GdkPixbuf>& icon : sizes) icons = g_list_append(icons, icon.get());
    gtk_window_set_default_icon_list(icons);
    g_list_free(icons);
    return new GtkShell(name, id);
}
