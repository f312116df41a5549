#pragma once

#include <functional>
#include <memory>
#include <string>

#include <gtk/gtk.h>

/// Owns a reference to a GObject.
template <class T>
struct Unref {
    void operator()(T* object) const { g_object_unref(object); }
};
template <class T>
using Owned = std::unique_ptr<T, Unref<T>>;

struct Free {
    void operator()(void* memory) const { g_free(memory); }
};
using OwnedText = std::unique_ptr<char, Free>;

struct FreeList {
    void operator()(char** list) const { g_strfreev(list); }
};
using OwnedTexts = std::unique_ptr<char*, FreeList>;

struct UnrefVariant {
    void operator()(GVariant* value) const { g_variant_unref(value); }
};
using OwnedVariant = std::unique_ptr<GVariant, UnrefVariant>;

/// The text of a GLib error, which is freed.
inline std::string take_text(GError* error)
{
    const std::string text = error ? error->message : "unknown error";
    if (error) g_error_free(error);
    return text;
}

/// Runs `work` from the main loop, in the order of the calls. It must not throw.
inline void on_main_thread(std::function<void()> work)
{
    g_idle_add_full(
        G_PRIORITY_DEFAULT,
        [](gpointer data) -> gboolean {
            (*static_cast<std::function<void()>*>(data))();
            return G_SOURCE_REMOVE;
        },
        new std::function<void()>(std::move(work)),
        [](gpointer data) { delete static_cast<std::function<void()>*>(data); });
}
