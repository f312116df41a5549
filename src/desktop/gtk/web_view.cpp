#include "desktop/gtk/web_view.h"

#include <cmath>
#include <utility>

#include "desktop/gtk/dialogs.h"
#include "desktop/gtk/embedded.h"

namespace {

constexpr const char* channel = "lumetra";

/// Patterns with a port match nothing. The page's commands look at the whole address once more.
const char* const own_pages[] = {"http://127.0.0.1/*", nullptr};

void add_script(WebKitUserContentManager* content, const std::string& text)
{
    WebKitUserScript* const script
        = webkit_user_script_new(text.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
            WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, own_pages, nullptr);
    webkit_user_content_manager_add_script(content, script);
    webkit_user_script_unref(script);
}

std::string page_script()
{
    const EmbeddedFile* file = window_files;
    while (std::string_view(file->name) != "page.js") ++file;
    return std::string(file->content());
}

WebKitWebContext* make_context(const std::filesystem::path& profile)
{
    const std::string folder = profile.string();
    const Owned<WebKitWebsiteDataManager> data(webkit_website_data_manager_new(
        "base-data-directory", folder.c_str(), "base-cache-directory", folder.c_str(), nullptr));
    // It loads the program's own pages only: a proxy cannot reach them and must not see their token.
    webkit_website_data_manager_set_network_proxy_settings(
        data.get(), WEBKIT_NETWORK_PROXY_MODE_NO_PROXY, nullptr);
    WebKitWebContext* const context = webkit_web_context_new_with_website_data_manager(data.get());
    // Everything comes from this machine: a copy on the disk would save nothing.
    webkit_web_context_set_cache_model(context, WEBKIT_CACHE_MODEL_DOCUMENT_BROWSER);
    return context;
}

SharedText take_shared_text(JSCValue* value)
{
    if (!jsc_value_is_string(value)) return {};
    const std::shared_ptr<GBytes> bytes(jsc_value_to_string_as_bytes(value), g_bytes_unref);
    gsize size = 0;
    const auto* const data = static_cast<const char*>(g_bytes_get_data(bytes.get(), &size));
    return {{data, size}, bytes};
}

std::string take_text_at(JSCValue* list, guint index)
{
    const Owned<JSCValue> value(jsc_value_object_get_property_at_index(list, index));
    return OwnedText(jsc_value_to_string(value.get())).get();
}

/// Where the desktop has no compositor, a part that another window had covered is drawn alone, and
/// WebKit 2.50 leaves some of it blank. So everything is drawn once more.
gboolean draw_whole(GtkWidget* view, cairo_t* target, gpointer)
{
    GdkRectangle part;
    const bool is_partial = gdk_cairo_get_clip_rectangle(target, &part)
        && (part.width < gtk_widget_get_allocated_width(view)
            || part.height < gtk_widget_get_allocated_height(view));
    if (is_partial) gtk_widget_queue_draw(view);
    return FALSE;
}

/// With Shift held the desktop sends another key for Tab, and WebKit has no name for it: the page would not
/// know the way back, and a dialog would let the focus out to what lies behind it.
gboolean name_tab(WebKitWebView*, GdkEventKey* event, gpointer)
{
    if (event->keyval == GDK_KEY_ISO_Left_Tab) event->keyval = GDK_KEY_Tab;
    return FALSE;
}

/// WebKit leaves these keys to the program around it.
gboolean undo_typing(WebKitWebView* view, GdkEventKey* event, gpointer)
{
    const guint held = event->state & gtk_accelerator_get_default_mod_mask();
    const guint key = gdk_keyval_to_lower(event->keyval);
    const char* command = nullptr;
    if (key == GDK_KEY_z && held == GDK_CONTROL_MASK) command = WEBKIT_EDITING_COMMAND_UNDO;
    if (key == GDK_KEY_z && held == (GDK_CONTROL_MASK | GDK_SHIFT_MASK))
        command = WEBKIT_EDITING_COMMAND_REDO;
    if (key == GDK_KEY_y && held == GDK_CONTROL_MASK) command = WEBKIT_EDITING_COMMAND_REDO;
    if (command) webkit_web_view_execute_editing_command(view, command);
    return command != nullptr;
}

/// Answers one call of the page. Made on the main thread; whoever gives the answer may be on any. Each answer
/// travels as an error, which is plain text: a value belongs to a script context that WebKit replaces after
/// ten idle seconds, and one of an older context is freed twice, which ends the program.
class Reply {
public:
    explicit Reply(WebKitScriptMessageReply* reply)
        : reply_(webkit_script_message_reply_ref(reply))
    {
    }
    ~Reply() { webkit_script_message_reply_unref(reply_); }
    Reply(const Reply&) = delete;

    /// page.js knows a value by the sign in front.
    void answer(const std::string& json) { refuse("=" + json); }
    void refuse(const std::string& message)
    {
        webkit_script_message_reply_return_error_message(reply_, message.c_str());
    }

private:
    WebKitScriptMessageReply* reply_;
};

std::string address_of(WebKitPolicyDecision* decision)
{
    WebKitNavigationAction* const action = webkit_navigation_policy_decision_get_navigation_action(
        WEBKIT_NAVIGATION_POLICY_DECISION(decision));
    return webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
}

}

WebView::WebView(WindowSettings settings)
    : settings_(std::move(settings))
    , files_(settings_.profile / "pasted")
{
    const Owned<WebKitUserContentManager> content(webkit_user_content_manager_new());
    add_script(content.get(), settings_.script);
    add_script(content.get(), page_script());
    g_signal_connect(content.get(), "script-message-with-reply-received::lumetra",
        callback<[](WebKitUserContentManager*, JSCValue* message, WebKitScriptMessageReply* reply,
                     WebView* self) -> gboolean {
            self->receive(message, reply);
            return TRUE;
        }>(),
        this);
    webkit_user_content_manager_register_script_message_handler_with_reply(content.get(), channel, nullptr);

    const Owned<WebKitWebContext> context(make_context(settings_.profile));
    view_ = WEBKIT_WEB_VIEW(g_object_new(
        WEBKIT_TYPE_WEB_VIEW, "web-context", context.get(), "user-content-manager", content.get(), nullptr));
    WebKitSettings* const page = webkit_web_view_get_settings(view_);
    // Otherwise window.open() without a click never asks for a new window.
    webkit_settings_set_javascript_can_open_windows_automatically(page, TRUE);
    // With layers of the graphics card a zoomed canvas is drawn at 100 %, and stretched, while a film plays.
    webkit_settings_set_hardware_acceleration_policy(page, WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    // For tests, and for whoever looks for a fault in the page.
    webkit_settings_set_enable_developer_extras(page, g_getenv("WEBKIT_INSPECTOR_HTTP_SERVER") != nullptr);

    g_signal_connect(view_, "decide-policy",
        callback<[](WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type,
                     WebView* self) -> gboolean { return self->decide(decision, type); }>(),
        this);
    g_signal_connect(view_, "create",
        callback<[](WebKitWebView*, WebKitNavigationAction* action, WebView* self) -> GtkWidget* {
            const std::string address
                = webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
            if (self->settings_.on_new_window(address)) self->load(address);
            return nullptr;
        }>(),
        this);
    g_signal_connect(view_, "web-process-terminated",
        callback<[](WebKitWebView*, WebKitWebProcessTerminationReason, WebView* self) {
            self->note_lost_page();
        }>(),
        this);
    g_signal_connect(view_, "script-dialog",
        callback<[](WebKitWebView* view, WebKitScriptDialog* question, gpointer) -> gboolean {
            return show_script_dialog(GTK_WIDGET(view), question);
        }>(),
        nullptr);
    // Its entries open pictures in place of the program and save files without a word.
    g_signal_connect(view_, "context-menu",
        callback<[](WebKitWebView*, WebKitContextMenu*, GdkEvent*, WebKitHitTestResult* place,
                     gpointer) -> gboolean { return !webkit_hit_test_result_context_is_editable(place); }>(),
        nullptr);
    g_signal_connect(view_, "event", callback<[](GtkWidget*, GdkEvent* event, WebView* self) -> gboolean {
        if (event->type == GDK_BUTTON_PRESS || event->type == GDK_KEY_PRESS) self->expect_answer();
        return event->type == GDK_TOUCHPAD_PINCH && self->send_pinch(event);
    }>(),
        this);
    g_signal_connect(view_, "key-press-event", G_CALLBACK(name_tab), nullptr);
    // After the view's own handler, so it gets only the keys that the page leaves alone.
    g_signal_connect_after(view_, "key-press-event", G_CALLBACK(undo_typing), nullptr);
    g_signal_connect(view_, "draw", G_CALLBACK(draw_whole), nullptr);
    files_.attach(
        view_, [this](const std::string& event, const std::string& json) { send_event(event, json); });
}

void WebView::load(const std::string& address)
{
    webkit_web_view_load_uri(view_, address.c_str());
}

void WebView::send_event(const std::string& event, const std::string& json)
{
    const std::string script
        = "window.dispatchEvent(new CustomEvent('lumetra-shell:" + event + "', { detail: " + json + " }))";
    webkit_web_view_evaluate_javascript(view_, script.data(), static_cast<gssize>(script.size()), nullptr,
        nullptr, nullptr, nullptr, nullptr);
}

void WebView::receive(JSCValue* message, WebKitScriptMessageReply* reply)
{
    // The last to let go of it may be any thread.
    const std::shared_ptr<Reply> pending(
        new Reply(reply), [](Reply* done) { on_main_thread([done] { delete done; }); });
    PageCall call;
    call.command = take_text_at(message, 0);
    if (call.command == "paste") return files_.offer_pasted(); // nobody waits for its answer
    call.arguments = take_text_at(message, 1);
    const Owned<JSCValue> base64(jsc_value_object_get_property_at_index(message, 2));
    call.base64 = take_shared_text(base64.get());
    const char* const page = webkit_web_view_get_uri(view_);
    call.page = page ? page : "";
    call.answer = [pending](std::string json) {
        on_main_thread([pending, json = std::move(json)] { pending->answer(json); });
    };
    call.refuse = [pending](std::string text) {
        on_main_thread([pending, text = std::move(text)] { pending->refuse(text); });
    };
    settings_.on_call(std::move(call));
}

bool WebView::decide(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type)
{
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return false;
    const std::string address = address_of(decision);
    if (type == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION) {
        webkit_policy_decision_ignore(decision);
        if (settings_.on_new_window(address)) load(address);
    } else if (settings_.on_navigation(address)) {
        webkit_policy_decision_use(decision);
    } else {
        webkit_policy_decision_ignore(decision);
    }
    return true;
}

/// The page's process has ended. The program and its work go on, so the page comes back, unless it would only
/// end again.
void WebView::note_lost_page()
{
    const char* const address = webkit_web_view_get_uri(view_); // soon the view forgets it
    lost_page_ = address ? address : "";
    if (std::chrono::steady_clock::now() - restored_ >= std::chrono::seconds(5)) restore();
}

void WebView::wake()
{
    if (lost_page_) restore();
}

void WebView::restore()
{
    restored_ = std::chrono::steady_clock::now();
    load(settings_.on_lost_page(*std::exchange(lost_page_, std::nullopt)));
}

/// Asks the page something whenever a key or button is pressed. One that stands still for good would leave
/// its user nothing but to kill the program. WebKit's own watch misses presses of the mouse.
void WebView::expect_answer()
{
    if (overdue_ != 0) return; // it has yet to answer the last one
    overdue_ = g_timeout_add_seconds(
        10,
        [](gpointer self) -> gboolean {
            static_cast<WebView*>(self)->offer_reload();
            return G_SOURCE_CONTINUE;
        },
        this);
    webkit_web_view_can_execute_editing_command(
        view_, WEBKIT_EDITING_COMMAND_COPY, nullptr,
        [](GObject*, GAsyncResult*, gpointer data) {
            auto* const self = static_cast<WebView*>(data);
            g_source_remove(std::exchange(self->overdue_, 0));
            if (self->offer_) gtk_widget_destroy(std::exchange(self->offer_, nullptr));
        },
        this);
}

void WebView::offer_reload()
{
    if (offer_ || !gtk_widget_get_mapped(widget())) return; // nobody waits while the window is hidden
    if (gtk_grab_get_current()) return; // a dialog is open, perhaps the one that the page waits for
    offer_ = make_message(GTK_WINDOW(gtk_widget_get_toplevel(widget())), GTK_MESSAGE_WARNING, "页面没有响应",
        "可以继续等待，或重新加载页面。已保存的内容都在，最后几秒的输入可能丢失。");
    gtk_dialog_add_buttons(
        GTK_DIALOG(offer_), "重新加载", GTK_RESPONSE_YES, "继续等待", GTK_RESPONSE_NO, nullptr);
    gtk_dialog_set_default_response(GTK_DIALOG(offer_), GTK_RESPONSE_NO);
    // The window can still be closed, and takes the question along.
    gtk_window_set_modal(GTK_WINDOW(offer_), FALSE);
    g_signal_connect_object(view_, "unmap", G_CALLBACK(gtk_window_close), offer_, G_CONNECT_SWAPPED);
    on_response(offer_, [this](int response) {
        gtk_widget_destroy(std::exchange(offer_, nullptr));
        if (response == GTK_RESPONSE_YES) webkit_web_view_terminate_web_process(view_);
    });
    gtk_widget_show(offer_);
}

/// Browsers tell a page of a pinch as of a turned wheel. The view would magnify the whole interface.
bool WebView::send_pinch(const GdkEvent* event)
{
    const GdkEventTouchpadPinch& pinch = event->touchpad_pinch;
    if (pinch.phase == GDK_TOUCHPAD_GESTURE_PHASE_BEGIN) pinched_ = 1;
    if (pinch.phase != GDK_TOUCHPAD_GESTURE_PHASE_UPDATE || pinch.scale <= 0) return true;
    const double turned = -100 * std::log(pinch.scale / std::exchange(pinched_, pinch.scale));
    char delta[G_ASCII_DTOSTR_BUF_SIZE];
    g_ascii_dtostr(delta, sizeof delta, turned);
    send_event("pinch",
        "{\"deltaY\":" + std::string(delta) + ",\"place\":" + describe_place(widget(), pinch.x, pinch.y)
            + "}");
    return true;
}
