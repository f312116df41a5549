#include "edits/regions.h"

#include <algorithm>
#include <array>
#include <set>

#include "base/describe_failure.h"
#include "base/error.h"
#include "base/ids.h"
#include "records/work_files.h"
#include "retouch/patch_settings.h"
#include "store/digests.h"
#include "store/files.h"

namespace {

constexpr std::size_t longest_region_id = 80;
constexpr std::size_t longest_version_id = 200;
constexpr std::size_t max_versions = 200; // of one region
constexpr std::size_t max_versions_together = 500;
constexpr std::uint64_t max_bytes = 256u << 20;

const Json nothing;

/// The element whose `key` is `wanted`. Null when nothing is wanted or nothing was stored yet.
const Json& find_stored(const Json& list, std::string_view key, const Json& wanted, const char* refusal)
{
    if (list.empty() || !wanted.is_string()) return nothing;
    const auto found = std::ranges::find_if(
        list, [&](const Json& element) { return json_equal(get_json_member(element, key), wanted); });
    if (found == list.end()) throw ApiError(409, refusal);
    return *found;
}

/// Checks the versions that the client lists for a region, and returns the one that is to be shown.
const Json& find_selected_version(const Json& entry)
{
    const ApiError invalid(400, "区域版本无效");
    const Json& versions = entry["versions"];
    if (!versions.is_array() || versions.size() > max_versions) throw invalid;
    const Json* selected = nullptr;
    std::set<std::string_view> ids;
    for (const Json& version : versions) {
        const std::string& id = get_json_str(version, "versionId");
        if (id.empty() || id.size() > longest_version_id || !ids.insert(id).second) throw invalid;
        if (id == get_json_str(entry, "selectedVersionId")) selected = &version;
    }
    if (!selected) throw invalid;
    return *selected;
}

/// Which of a region's versions is the one that is shown; null when none of them is.
const Json& find_selected_id(const Json& selected_entry, const Json& entry, const Json& region)
{
    for (const Json* id : {&get_json_member(selected_entry, "versionId"),
             &get_json_member(entry, "selectedVersionId"), &get_json_member(region, "selectedVersionId")}) {
        if (id->is_string()) return *id;
    }
    return nothing;
}

/// The versions that an earlier composition has kept, in the form in which a client lists them.
Json list_stored_versions(const Json& region, const Json& work, const Json& entry)
{
    Json versions = get_json_array(region, "versions");
    for (Json& version : versions) {
        if (!version.is_object()) version = Json::object();
        version["generationId"] = work["id"];
        version["regionId"] = entry["regionId"];
    }
    return versions;
}

}

/// A version that was found.
struct RegionReader::Version {
    const Json& work;
    const Json& region; // as that work keeps it; null unless it was composed
    const Json& stored; // the version in that region; may be null
    const Json& chosen; // the more exact one of these two
    const Json& patch; // the record of its file
    Json edit;
};

/// Where its files stand among those of the composed work.
struct RegionReader::Place {
    std::uint64_t patch;
    Json references;
};

const Json* find_input_file(const Json& work, const Json& sort_order, std::string_view type)
{
    for (const Json& file : get_json_array(work, "assets")) {
        if (get_json_str(file, "kind") == "input"
            && json_equal(get_json_member(file, "sortOrder"), sort_order)
            && get_json_str(file, "mimeType").starts_with(type)) {
            return &file;
        }
    }
    return nullptr;
}

/// What a region and a version keep alike. `record` is what was kept of it before.
Json RegionReader::describe(const Version& version, Json record, const Place& place)
{
    const auto& [work, region, stored, chosen, patch, edit] = version;
    if (!record.is_object()) record = Json::object();
    for (const char* key : {"prompt", "modelId", "resolution"}) {
        const Json& own = get_json_member(chosen, key);
        record[key] = own.is_null() ? get_json_member(work, key) : own;
    }
    const Json& made_by = get_json_member(chosen, "generationId");
    record["generationId"] = made_by.is_null() ? work["id"] : made_by;
    for (const char* key : {"selection", "context"}) record[key] = get_json_member(edit, key);
    record["patchSortOrder"] = place.patch;
    record.erase("referenceSortOrders");
    if (!place.references.empty()) record["referenceSortOrders"] = place.references;
    return record;
}

/// How a version that is not shown was last pasted.
Json RegionReader::find_settings(const Json& entry, const Version& version)
{
    const auto find = [&](const char* key) -> const Json& {
        for (const Json* from : {&entry, &version.chosen, &version.work["localEdit"]}) {
            if (from->contains(key)) return (*from)[key];
        }
        return nothing;
    };
    return {{"featherPercent", find("featherPercent")},
        {"colorAdjustments", normalize_color_adjustments(find("colorAdjustments"))},
        {"alignment", normalize_patch_alignment(find("alignment"))}};
}

RegionReader::RegionReader(AppState& state, SharedWorks works, std::string user_id)
    : state_(state)
    , works_(std::move(works))
    , user_id_(std::move(user_id))
{
}

const Json& RegionReader::find_work(std::string_view id)
{
    if (const auto known = read_works_.find(id); known != read_works_.end()) return known->second;
    const Work* const found = works_->find(id, user_id_);
    if (!found) throw ApiError(404, "区域记录不存在或无权访问");
    Json work = found->record();
    work["assets"] = works_->file_records(id);
    return read_works_.emplace(id, std::move(work)).first->second;
}

void RegionReader::set_base(const Json& work, const Json& source, std::size_t region_count)
{
    base_ = &work;
    count(source);
    source_digest_ = digest(source);
    same_source_.insert(get_json_str(work, "id"));
    region_count_ = region_count;
}

RegionPatch RegionReader::read(const Json& entry, const Json& settings)
{
    const bool lists_versions = entry.contains("versions");
    const Json& selected_entry = lists_versions ? find_selected_version(entry) : entry;
    const Version selected = resolve(selected_entry);
    count(selected.patch);
    shown_.push_back(&selected.patch);
    const Place place{shown_.size(), add_references(selected)};

    const Json listed
        = lists_versions ? entry["versions"] : list_stored_versions(selected.region, selected.work, entry);
    versions_ += listed.size();
    if (listed.size() > max_versions || versions_ > max_versions_together) {
        throw ApiError(400, "版本记录过多，原图和已有版本仍已保留");
    }
    const Json& selected_id = find_selected_id(selected_entry, entry, selected.region);
    Json versions = Json::array();
    std::set<std::pair<std::string_view, std::string_view>> patches;
    for (const Json& item : listed) {
        const Json& id = get_json_member(item, "versionId");
        const bool is_selected = selected_id.is_null() ? !id.is_string() : id == selected_id;
        const Version version = is_selected ? selected : resolve(item);
        if (!patches.emplace(require_str_field(version.work, "id"), require_str_field(version.patch, "id"))
                .second) {
            throw ApiError(400, "同一个区域版本不能重复保存");
        }
        Json record = is_selected ? describe(version, version.stored, place)
                                  : describe(version, version.stored, add_version(version));
        record.update(is_selected ? settings : find_settings(item, version));
        record["versionId"] = id;
        if (!record.contains("createdAt")) record["createdAt"] = get_json_member(version.work, "createdAt");
        versions.push_back(std::move(record));
    }

    Json region = describe(selected, selected.region, place);
    region.update(settings);
    region["regionId"] = entry["regionId"];
    if (entry.contains("label"))
        region["label"] = entry["label"];
    else if (!region.contains("label"))
        region["label"] = "区域" + std::to_string(place.patch);
    region.erase("versions");
    region.erase("selectedVersionId");
    if (!versions.empty())
        region.update({{"versions", std::move(versions)}, {"selectedVersionId", selected_id}});
    return {selected.edit, &selected.patch, std::move(region)};
}

std::vector<const Json*> RegionReader::files() const
{
    std::vector<const Json*> files = shown_;
    files.insert(files.end(), others_.begin(), others_.end());
    return files;
}

RegionReader::Version RegionReader::resolve(const Json& entry)
{
    const std::string& id = require_str_field(entry, "generationId");
    if (!parse_uuid(id)) throw ApiError(400, "区域生成编号无效");
    const Json& work = find_work(id);
    const Json& edit = get_json_member(work, "localEdit");
    if (!edit.is_object() || get_json_str(edit, "status") == "failed")
        throw ApiError(409, "区域尚未生成成功");
    check_source(work);

    if (require_str_field(entry, "regionId").size() > longest_region_id) throw ApiError(400, "区域编号无效");
    const Json& region
        = find_stored(get_json_array(edit, "regions"), "regionId", entry["regionId"], "保存的区域不存在");
    const Json& stored = find_stored(get_json_array(region, "versions"), "versionId",
        get_json_member(entry, "versionId"), "保存的区域版本不存在");
    const Json& chosen = stored.is_null() ? region : stored;
    const std::uint64_t patch_order = as_unsigned(get_json_member(chosen, "patchSortOrder")).value_or(1);
    const Json* const patch = find_input_file(work, patch_order, "image/");
    if (!patch) throw ApiError(409, "局部原始图不存在");

    Json own_edit = copy_without(edit, {"regions"});
    if (!chosen.is_null()) {
        for (const char* key : {"selection", "context"}) own_edit[key] = get_json_member(chosen, key);
    }
    return {work, region, stored, chosen, *patch, std::move(own_edit)};
}

void RegionReader::check_source(const Json& work)
{
    const std::string& id = get_json_str(work, "id");
    if (same_source_.contains(id)) return;
    const Json* const source = find_input_file(work, 0, "");
    if (!source) throw ApiError(409, "区域原图不存在");
    const bool same_size
        = std::ranges::all_of(std::array{"sourceWidth", "sourceHeight"}, [&](const char* key) {
              return json_equal(
                  get_json_member(work["localEdit"], key), get_json_member((*base_)["localEdit"], key));
          });
    if (!same_size || digest(*source) != source_digest_) throw ApiError(400, "所有区域必须使用同一张原图");
    same_source_.insert(id);
}

RegionReader::Place RegionReader::add_version(const Version& version)
{
    const std::uint64_t patch = add_file(version.patch);
    return {patch, add_references(version)};
}

Json RegionReader::add_references(const Version& version)
{
    const Json& edit = version.work["localEdit"];
    const Json* orders = &get_json_member(version.chosen, "referenceSortOrders");
    // Those of a composed picture are numbered by its regions.
    if (!orders->is_array() && get_json_array(edit, "regions").empty())
        orders = &get_json_member(edit, "referenceSortOrders");
    Json places = Json::array();
    if (!orders->is_array()) return places;
    for (const Json& order : *orders) {
        const Json* const file = find_input_file(version.work, order, "image/");
        if (!file) throw ApiError(409, "区域参考图不存在，请刷新后重试");
        places.push_back(add_file(*file));
    }
    return places;
}

std::uint64_t RegionReader::add_file(const Json& file)
{
    count(file);
    others_.push_back(&file);
    return region_count_ + others_.size();
}

void RegionReader::count(const Json& file)
{
    const auto found = identify_file(resolve_asset_file(state_, require_str_field(file, "filePath")));
    if (!found) throw ApiError(400, "生成素材无法读取");
    bytes_ += found->size;
    if (bytes_ > max_bytes) throw ApiError(413, "本次版本素材过大，未保存；原图和已有版本仍已保留");
}

/// Read as a stream and known afterwards, so it does not count: each work has a copy of the same large
/// source.
std::string RegionReader::digest(const Json& file) const
{
    const auto path = resolve_asset_file(state_, require_str_field(file, "filePath"));
    return describe_failure("生成素材无法读取", [&] { return state_.shared<DigestTable>().digest(path); });
}
