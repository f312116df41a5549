#pragma once

#include <chrono>

#include <webkit2/webkit2.h>

#include "desktop/gtk/files.h"
#include "desktop/gtk/glib.h"
#include "desktop/shell.h"

/// The view that shows the program's pages, with the page's command channel. Used on the main thread only.
class WebView {
public:
    explicit WebView(WindowSettings settings);

    GtkWidget* widget() const { return GTK_WIDGET(view_); }
    void load(const std::string& address);
    void send_event(const std::string& event, const std::string& json);
    /// The window is shown: a page that could not be brought back is tried once more.
    void wake();

private:
    void receive(JSCValue* message, WebKitScriptMessageReply* reply);
    bool decide(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type);
    void note_lost_page();
    void restore();
    void expect_answer();
    void offer_reload();
    bool send_pinch(const GdkEvent* event);

    WindowSettings settings_;
    WebKitWebView* view_ = nullptr;
    FileOffer files_;
    std::chrono::steady_clock::time_point restored_{};
    std::optional<std::string> lost_page_; // its process has ended
    guint overdue_ = 0; // a timer, until the page answers
    GtkWidget* offer_ = nullptr; // the question whether to load it anew
    double pinched_ = 1; // how far the fingers of a pinch have been told to the page
};
