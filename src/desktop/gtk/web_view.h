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

private:
    void receive(JSCValue* message, WebKitScriptMessageReply* reply);
    bool decide(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type);
    void restore();

    WindowSettings settings_;
    WebKitWebView* view_ = nullptr;
    FileOffer files_;
    std::chrono::steady_clock::time_point restored_{};
};
