#include "desktop/gtk/files.h"

#include <cmath>
#include <cstring>
#include <fstream>
#include <utility>

#include "desktop/gtk/glib.h"

namespace {

namespace fs = std::filesystem;

/// By its file input that wants this type the page's script takes the files that are offered.
constexpr const char* offered_type = "application/x-lumetra-offer";

/// The local files among the addresses, also those of network shares that are mounted.
std::vector<std::string> local_files(char** addresses)
{
    std::vector<std::string> files;
    for (const OwnedTexts list(addresses); addresses && *addresses; ++addresses) {
        const Owned<GFile> place(g_file_new_for_uri(*addresses));
        const OwnedText file(g_file_get_path(place.get()));
        std::error_code unreadable;
        if (file && fs::is_regular_file(file.get(), unreadable)) files.emplace_back(file.get());
    }
    return files;
}

bool offers_files(GdkDragContext* context)
{
    const GdkAtom addresses = gdk_atom_intern_static_string("text/uri-list");
    return g_list_find(gdk_drag_context_list_targets(context), addresses) != nullptr;
}

}

std::string describe_place(GtkWidget* view, double x, double y)
{
    return "{\"x\":" + std::to_string(std::lround(x)) + ",\"y\":" + std::to_string(std::lround(y))
        + ",\"width\":" + std::to_string(gtk_widget_get_allocated_width(view)) + "}";
}

FileOffer::FileOffer(fs::path folder)
    : folder_(std::move(folder))
{
    std::error_code ignored;
    fs::remove_all(folder_, ignored);
}

void FileOffer::attach(WebKitWebView* view, SendEvent send_event)
{
    send_event_ = std::move(send_event);
    g_signal_connect(view, "drag-data-received",
        callback<[](GtkWidget*, GdkDragContext*, int, int, GtkSelectionData* data, guint, guint,
                     FileOffer* self) { self->note_dragged(data); }>(),
        this);
    g_signal_connect(view, "drag-drop",
        callback<[](GtkWidget* view, GdkDragContext* context, int x, int y, guint time,
                     FileOffer* self) -> gboolean { return self->drop(view, context, x, y, time); }>(),
        this);
    g_signal_connect(view, "run-file-chooser",
        callback<[](WebKitWebView*, WebKitFileChooserRequest* request, FileOffer* self) -> gboolean {
            return self->choose(request);
        }>(),
        this);
}

void FileOffer::note_dragged(GtkSelectionData* data)
{
    if (char** const addresses = gtk_selection_data_get_uris(data)) dragged_ = local_files(addresses);
}

bool FileOffer::drop(GtkWidget* view, GdkDragContext* context, int x, int y, guint time)
{
    offered_ = std::exchange(dragged_, {});
    if (!offers_files(context)) offered_.clear(); // they belong to a drag that was called off
    if (offered_.empty()) return false; // the view knows what to do with everything else
    gtk_drag_finish(context, TRUE, FALSE, time);
    send_event_("dropped-files", describe_place(view, x, y));
    return true;
}

bool FileOffer::choose(WebKitFileChooserRequest* request)
{
    const char* const* const types = webkit_file_chooser_request_get_mime_types(request);
    if (!types || !*types || std::strcmp(*types, offered_type) != 0) return false; // the user's own click
    const std::vector<std::string> files = std::exchange(offered_, {});
    std::vector<const char*> names;
    for (const std::string& file : files) names.push_back(file.c_str());
    names.push_back(nullptr);
    webkit_file_chooser_request_select_files(request, names.data());
    return true;
}

void FileOffer::offer_pasted()
{
    GtkClipboard* const clipboard = gtk_clipboard_get(GDK_SELECTION_CLIPBOARD);
    offered_ = local_files(gtk_clipboard_wait_for_uris(clipboard));
    if (offered_.empty()) {
        const fs::path picture = save_clipboard_picture();
        if (picture.empty()) return;
        offered_ = {picture};
    }
    send_event_("pasted-files", "null");
}

/// Nothing when there is none. Screenshots come as PNG, and stay the bytes that they are.
fs::path FileOffer::save_clipboard_picture()
{
    GtkClipboard* const clipboard = gtk_clipboard_get(GDK_SELECTION_CLIPBOARD);
    if (!gtk_clipboard_wait_is_image_available(clipboard)) return {};
    const fs::path folder = folder_ / std::to_string(++pasted_);
    const fs::path file = folder / "image.png";
    std::error_code failure;
    fs::create_directories(folder, failure);

    const GdkAtom png = gdk_atom_intern_static_string("image/png");
    if (!gtk_clipboard_wait_is_target_available(clipboard, png)) {
        const Owned<GdkPixbuf> picture(gtk_clipboard_wait_for_image(clipboard));
        const bool saved = picture && gdk_pixbuf_save(picture.get(), file.c_str(), "png", nullptr, nullptr);
        return saved ? file : fs::path();
    }
    GtkSelectionData* const data = gtk_clipboard_wait_for_contents(clipboard, png);
    if (!data) return {};
    std::ofstream out(file, std::ios::binary);
    out.write(reinterpret_cast<const char*>(gtk_selection_data_get_data(data)),
        gtk_selection_data_get_length(data));
    gtk_selection_data_free(data);
    return out.flush() ? file : fs::path();
}
