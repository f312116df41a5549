#include "desktop/gtk/dialogs.h"

GtkWidget* make_message(
    GtkWindow* window, GtkMessageType type, const std::string& title, const std::string& text)
{
    GtkWidget* const dialog
        = gtk_message_dialog_new(window, GTK_DIALOG_MODAL, type, GTK_BUTTONS_NONE, "%s", title.c_str());
    gtk_window_set_title(GTK_WINDOW(dialog), title.c_str());
    gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s", text.c_str());
    return dialog;
}

void on_response(void* dialog, std::function<void(int response)> handler)
{
    using Handler = std::function<void(int)>;
    g_signal_connect_data(
        dialog, "response", callback<[](gpointer, int response, Handler* chosen) {
            const Handler handle = *chosen; // the dialog may end, and this closure with it
            handle(response);
        }>(),
        new Handler(std::move(handler)), [](gpointer data, GClosure*) { delete static_cast<Handler*>(data); },
        GConnectFlags{});
}

bool show_script_dialog(GtkWidget* view, WebKitScriptDialog* question)
{
    const WebKitScriptDialogType type = webkit_script_dialog_get_dialog_type(question);
    if (type == WEBKIT_SCRIPT_DIALOG_PROMPT) return false; // the page has fields of its own
    const bool is_leaving = type == WEBKIT_SCRIPT_DIALOG_BEFORE_UNLOAD_CONFIRM;
    const std::string text
        = is_leaving ? "画布仍有未保存内容或任务，确定离开？" : webkit_script_dialog_get_message(question);

    GtkWidget* const dialog = make_message(
        GTK_WINDOW(gtk_widget_get_toplevel(view)), GTK_MESSAGE_OTHER, g_get_application_name(), text);
    if (type == WEBKIT_SCRIPT_DIALOG_ALERT) {
        gtk_dialog_add_button(GTK_DIALOG(dialog), "知道了", GTK_RESPONSE_OK);
    } else {
        gtk_dialog_add_buttons(
            GTK_DIALOG(dialog), "取消", GTK_RESPONSE_CANCEL, "确定", GTK_RESPONSE_OK, nullptr);
    }
    gtk_dialog_set_default_response(
        GTK_DIALOG(dialog), type == WEBKIT_SCRIPT_DIALOG_ALERT ? GTK_RESPONSE_OK : GTK_RESPONSE_CANCEL);
    // The script waits until the last one lets go of its question.
    webkit_script_dialog_ref(question);
    on_response(dialog, [dialog, question, type](int response) {
        gtk_widget_destroy(dialog);
        if (type != WEBKIT_SCRIPT_DIALOG_ALERT) {
            webkit_script_dialog_confirm_set_confirmed(question, response == GTK_RESPONSE_OK);
        }
        webkit_script_dialog_close(question);
        webkit_script_dialog_unref(question);
    });
    gtk_widget_show(dialog);
    return true;
}
