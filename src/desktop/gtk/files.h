#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include <webkit2/webkit2.h>

/// A point in the view as JSON. Large letters of the system magnify the page, so the page works out where it
/// lies.
std::string describe_place(GtkWidget* view, double x, double y);

/// Brings dropped and pasted files into the page, to which WebKit gives none. The page's script answers an
/// event of ours by opening a file input, and that gets the files without a dialog. They are read from where
/// they lie.
class FileOffer {
public:
    /// Pasted pictures become files in `folder`, which is emptied first.
    explicit FileOffer(std::filesystem::path folder);

    using SendEvent = std::function<void(const std::string& event, const std::string& json)>;
    void attach(WebKitWebView* view, SendEvent send_event);

    /// Offers what lies on the clipboard, if these are files or a picture.
    void offer_pasted();

private:
    void note_dragged(GtkSelectionData* data);
    bool drop(GtkWidget* view, GdkDragContext* context, int x, int y, guint time);
    bool choose(WebKitFileChooserRequest* request);
    std::filesystem::path save_clipboard_picture();

    std::filesystem::path folder_;
    SendEvent send_event_;
    std::vector<std::string> dragged_;
    std::vector<std::string> offered_;
    int pasted_ = 0;
};
