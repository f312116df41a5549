#include "store/leftovers.h"

#include "base/ids.h"
#include "store/data_folder.h"

namespace {

namespace fs = std::filesystem;

void remove_old(const fs::directory_entry& entry, fs::file_time_type start)
{
    std::error_code failure;
    if (find_final_name(entry.path().filename().native()).empty() || !entry.is_regular_file(failure)) return;
    if (entry.last_write_time(failure) < start && !failure) fs::remove(entry.path(), failure);
}

/// Goes by the marker alone: a canvas whose document is damaged or missing keeps its files.
void remove_unfinished_canvas(const fs::path& folder, fs::file_time_type start)
{
    const fs::path marker = folder / unfinished_canvas_marker;
    std::error_code failure;
    const auto begun = fs::last_write_time(marker, failure);
    if (failure || begun >= start) return;
    fs::path document = folder;
    const bool is_stored = fs::exists(document += ".json", failure);
    if (is_stored)
        fs::remove(marker, failure);
    else if (!failure)
        fs::remove_all(folder, failure);
}

}

/// "{name}.{uuid}.tmp" is the form of all names that files have until they are whole.
std::string_view find_final_name(std::string_view name)
{
    constexpr std::string_view ending = ".tmp";
    constexpr std::size_t id_length = 36;
    if (!name.ends_with(ending)) return {};
    name.remove_suffix(ending.size());
    if (name.size() < id_length + 2 || name[name.size() - id_length - 1] != '.') return {};
    if (!is_uuid_text(name.substr(name.size() - id_length))) return {};
    name.remove_suffix(id_length + 1);
    if (name.starts_with('.')) name.remove_prefix(1);
    return name;
}

void remove_leftovers_in(const fs::path& folder, fs::file_time_type start)
{
    std::error_code failure;
    for (fs::directory_iterator entry(folder, failure), end; !failure && entry != end;
        entry.increment(failure)) {
        remove_old(*entry, start);
    }
}

void remove_leftovers(const AppState& state, fs::file_time_type start, const std::stop_token& stop)
{
    remove_leftovers_in(state.app_dir, start);
    std::error_code failure;
    for (fs::directory_iterator entry(state.data_root / data_names::canvases, failure), end;
        !failure && entry != end; entry.increment(failure)) {
        remove_unfinished_canvas(entry->path(), start);
    }
    for (fs::recursive_directory_iterator entry(state.data_root, failure), end; !failure && entry != end;
        entry.increment(failure)) {
        if (stop.stop_requested()) return;
        remove_old(*entry, start);
    }
}
