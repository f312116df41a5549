#pragma once

#include <exception>
#include <functional>
#include <iostream>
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

/// Runs what GTK calls. An exception that passed through GTK would end the program, so it is written down
/// here, and GTK gets 0.
template <class Work>
auto guarded(const Work& work) noexcept -> decltype(work())
{
    try {
        return work();
    } catch (const std::exception& error) {
        std::cerr << std::string("window: ") + error.what() + "\n";
        return decltype(work())();
    }
}

template <auto work, class = decltype(+work)>
struct Callback;
template <auto work, class Result, class... Arguments>
struct Callback<work, Result (*)(Arguments...)> {
    static Result run(Arguments... arguments)
    {
        return guarded([&] { return work(arguments...); });
    }
};

/// The callback for a signal, made of a function that may throw.
template <auto work>
GCallback callback()
{
    return G_CALLBACK(Callback<work>::run);
}

/// Runs `work` from the main loop, in the order of the calls.
inline void on_main_thread(std::function<void()> work)
{
    g_idle_add_full(
        G_PRIORITY_DEFAULT,
        [](gpointer data) -> gboolean {
            guarded(*static_cast<std::function<void()>*>(data));
            return G_SOURCE_REMOVE;
        },
        new std::function<void()>(std::move(work)),
        [](gpointer data) { delete static_cast<std::function<void()>*>(data); });
}
