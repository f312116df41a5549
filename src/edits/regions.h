#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "store/state.h"
#include "store/works.h"

/// A local edit can be composed of several regions of one picture. A region shows one version of a generated
/// patch and keeps the others, so that the user can change his mind. Each version comes from a work of
/// its own, or from a picture that was composed before.

/// The first of a work's input files with that `sortOrder` and kind of content; null when there is
/// none.
const Json* find_input_file(const Json& work, const Json& sort_order, std::string_view type);

/// A region that is ready to be pasted.
struct RegionPatch {
    Json edit; // how the patch was cut from its source, see retouch/patch.h
    const Json* file; // the record of the patch's file
    Json region; // what the composed work keeps of the region
};

/// Looks up all that one composed picture is made of. What it returns is valid as long as it lives.
/// Everything throws ApiError with the reason; nothing is written.
class RegionReader {
public:
    /// `works` is the history as the request found it.
    RegionReader(AppState& state, SharedWorks works, std::string user_id);

    /// The user's work with its `assets`.
    const Json& find_work(std::string_view id);

    /// The work whose source is pasted into, with the record of that file.
    void set_base(const Json& work, const Json& source, std::size_t region_count);

    /// The next region: `entry` as the client describes it, `settings` as normalize_patch_settings gives
    /// them.
    RegionPatch read(const Json& entry, const Json& settings);

    /// All files of the regions, in the order in which their records number them from 1 on: the patches that
    /// are shown, then references and other versions.
    std::vector<const Json*> files() const;

private:
    struct Version;
    struct Place;

    static Json describe(const Version& version, Json record, const Place& place);
    static Json find_settings(const Json& entry, const Version& version);

    Version resolve(const Json& entry);
    void check_source(const Json& work);
    Place add_version(const Version& version);
    Json add_references(const Version& version);
    std::uint64_t add_file(const Json& file);
    void count(const Json& file);
    std::string digest(const Json& file) const;

    AppState& state_;
    SharedWorks works_;
    std::string user_id_;
    std::map<std::string, Json, std::less<>> read_works_;

    const Json* base_ = nullptr;
    std::string source_digest_;
    WorkIds same_source_; // works that were made from the same picture
    std::size_t region_count_ = 0;
    std::vector<const Json*> shown_;
    std::vector<const Json*> others_;
    std::size_t versions_ = 0;
    std::uint64_t bytes_ = 0;
};
