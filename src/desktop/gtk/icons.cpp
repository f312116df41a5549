#include "desktop/gtk/icons.h"

#include "desktop/gtk/embedded.h"

std::vector<Owned<GdkPixbuf>> load_icons()
{
    std::vector<Owned<GdkPixbuf>> icons;
    for (const EmbeddedFile* file = window_files; file->name; ++file) {
        if (!std::string_view(file->name).ends_with(".png")) continue;
        const Owned<GInputStream> data(
            g_memory_input_stream_new_from_data(file->begin, file->end - file->begin, nullptr));
        if (GdkPixbuf* const icon = gdk_pixbuf_new_from_stream(data.get(), nullptr, nullptr)) {
            icons.emplace_back(icon);
        }
    }
    return icons;
}
