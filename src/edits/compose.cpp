/*
 * Builds the picture of a local edit anew from its source and the patches of its regions, and
 * stores it as the work's output. A Composition first checks the request and reads its regions
 * from the works as loaded at that moment. save() then pastes, writes the new files under new
 * names and calls commit(), which takes the data lock, compares the stored work with the one first
 * read and changes the records. Files are written before a record names them, and the old ones are
 * removed only after the records have changed, so a refused request leaves the previous picture in
 * place.
 */
#include "edits/compose.h"

#include <algorithm>
#include <set>

#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "edits/regions.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "records/media_types.h"
#include "records/reclaim_file.h"
#include "records/work_files.h"
#include "retouch/patch.h"
#include "retouch/patch_settings.h"
#include "retouch/shape_error.h"
#include "store/app_data.h"
#include "store/data_folder.h"

namespace {

// The message in read_entries() names this limit in words, so both must change together.
constexpr std::size_t max_regions = 20;
// Counted in bytes for a region's id but in code points for its label: 80 Chinese characters pass
// as a label although they take 240 bytes in UTF-8.
constexpr std::size_t longest_name = 80;

// Either flag alone is enough. It is asked twice for the base, in check_base() and again under the
// lock, because the work can be published while the patches are being pasted.
bool is_public(const Json& work)
{
    return get_json_flag(work, "isPublished") || get_json_flag(work, "adminPromoted");
}

// A work without `localEdit` has no version equal to 1 either, so it ends in the same 404 as an
// edit of another version.
void check_base(const Json& work)
{
    const Json& edit = get_json_member(work, "localEdit");
    if (!json_equal(get_json_member(edit, "version"), 1)) throw ApiError(404, "局部编辑记录不存在");
    if (is_public(work)) throw ApiError(409, "已发布图片请作为新原图继续编辑");
    if (get_json_str(edit, "status") == "failed") throw ApiError(409, "局部生成尚未成功，请重新生成");
}

/// The regions that the client describes; without `regions` it describes the only one.
Json read_entries(const Json& body, const Json& edit)
{
    if (!body.contains("regions")) {
        // A body without `regions` describes one patch only, and saving it would paste just that
        // one where the picture consists of several.
        if (!get_json_array(edit, "regions").empty()) throw ApiError(409, "请使用多区域编辑器保存此图片");
        Json entry = body;
        // The whole body serves as the entry, so a single patch has its settings under the same
        // keys as a region. The id and label are overwritten, whatever the client sent.
        entry.update({{"regionId", "region-1"}, {"label", "区域1"}});
        return Json::array({std::move(entry)});
    }
    const Json& regions = body["regions"];
    if (!regions.is_array() || regions.empty() || regions.size() > max_regions)
        throw ApiError(400, "请选择 1–20 个已生成的区域");
    return regions;
}

// Returns the settings in the order of the entries; the constructor and paste() pair them with the
// regions by index.
std::vector<Json> read_settings(const Json& entries)
{
    std::vector<Json> settings;
    // The views point into `entries`, which outlives the set. Iterating over copies of the entries
    // would leave them dangling.
    std::set<std::string_view> ids;
    for (const Json& entry : entries) {
        const std::string& id = require_str_field(entry, "regionId");
        // insert() reports false for an id that is there already: of "a", "b", "a" the third is
        // refused.
        if (id.size() > longest_name || !ids.insert(id).second
            || count_code_points(get_json_str(entry, "label")) > longest_name) {
            throw ApiError(400, "区域标识不能重复，名称最多 80 字");
        }
        settings.push_back(normalize_patch_settings(entry));
    }
    return settings;
}

// The result refers into `work`. The count is tested first, so the iterator is dereferenced only
// when there is exactly one output.
const Json& find_only_output(const Json& work)
{
    const auto is_output = [](const Json& file) { return get_json_str(file, "kind") == "output"; };
    const Json& files = get_json_array(work, "assets");
    const auto output = std::ranges::find_if(files, is_output);
    if (std::ranges::count_if(files, is_output) != 1 || !json_equal(get_json_member(*output, "sortOrder"), 0))
        throw ApiError(409, "局部编辑输出记录已变化，请刷新后重试");
    return *output;
}

using FileNames = std::vector<std::string>;

/// Removes files of works, except those that a record names.
void remove_unused(AppState& state, const FileNames& files)
{
    for (const std::string& file : files) prepare_reclaim(state, file);
    ReclaimPass pass;
    const DataLock lock(state);
    for (const std::string& file : files) {
        // Each file has its own try, so one that has to stay does not keep the rest from being
        // removed.
        try {
            reclaim_asset_file(lock, pass, file);
        } catch (const ApiError&) {
            // Another work shows it, too.
        } catch (const std::exception& error) {
            report_pending_reclaim("不再使用的图片未能移除: ", error);
        }
    }
}

/// One request, from its checks to the stored picture.
class Composition {
public:
    Composition(AppState& state, std::string user_id, const Json& body)
        : state_(state)
        , user_id_(std::move(user_id))
        , reader_(state, load_works(state), user_id_)
        , base_(reader_.find_work(require_str_field(body, "generationId")))
    {
        // The work is judged before the regions, so one that cannot be edited answers 404 or 409
        // even when the body is malformed, too.
        check_base(base_);
        const Json& edit = base_["localEdit"];
        has_regions_ = body.contains("regions");
        const Json entries = read_entries(body, edit);
        settings_ = read_settings(entries);
        source_ = find_input_file(base_, 0, "");
        if (!source_) throw ApiError(409, "原图不存在");
        output_ = &find_only_output(base_);
        // The reader needs the base, its source and the number of regions before it reads the
        // first of them.
        reader_.set_base(base_, *source_, entries.size());
        // Colour matching for the whole picture exists only in the single form. It is checked
        // against the size that the edit recorded for its source.
        if (!has_regions_) {
            color_match_ = normalize_color_match(get_json_member(body, "colorMatch"),
                require_u32_field(edit, "sourceWidth"), require_u32_field(edit, "sourceHeight"), true);
        }
        for (std::size_t i = 0; i < entries.size(); ++i) {
            regions_.push_back(reader_.read(entries[i], settings_[i]));
            // A masked inpainting keeps its own settings here, but describe_edit() still stores
            // the colour match that the user sent.
            if (!has_regions_ && !get_json_flag(regions_[i].edit, "maskInpaint"))
                settings_[i]["colorMatch"] = color_match_;
        }
    }

    /// Returns the work with its files as they are then. Those that it no longer has are removed, and
    /// so are the new ones should it be refused.
    Json save()
    {
        FileNames made, replaced;
        Json work;
        try {
            // The name is listed before the file is written, so the handler below also removes a
            // file that was written only in part.
            made.push_back(data_names::new_generated("png"));
            save_work_file(state_, made.front(), paste());
            const Json copies = has_regions_ ? copy_files(made) : Json::array();
            work = commit(made.front(), copies, replaced);
        } catch (const std::exception&) {
            // The new files go first, because the check after this may throw as well. If the work
            // has changed, its 404 or 409 replaces the original error; otherwise `throw` passes
            // that one on.
            remove_unused(state_, made);
            // A file that another window has replaced meanwhile cannot be read any more.
            load_unchanged(DataLock(state_));
            throw;
        }
        // Before commit() the stored records still name these files, so they can go only now.
        remove_unused(state_, replaced);
        return work;
    }

private:
    std::string paste() const
    {
        const auto read
            = [&](const Json& file) { return read_asset_file(state_, require_str_field(file, "filePath")); };
        const std::string source = read(*source_);
        const PictureSlot slot({source});
        Image picture = decode_image_limited(source);
        // Each patch is composited onto the result of those before it, so the order of the regions
        // matters where they overlap.
        for (std::size_t i = 0; i < regions_.size(); ++i) {
            const std::string patch = read(*regions_[i].file);
            const PictureSlot patch_slot({patch});
            try {
                composite_local_edit_patch(
                    picture, decode_image_limited(patch), regions_[i].edit, settings_[i]);
            } catch (const ResultShapeError& error) {
                throw ApiError(422, error.full_text());
            }
        }
        return encode_png(picture);
    }

    /// Files of the regions may belong to other works, which the user can delete. Returns the records
    /// of the copies and adds their names to `made`.
    Json copy_files(FileNames& made) const
    {
        Json copies = Json::array();
        for (const Json* file : reader_.files()) {
            const std::string& type = require_str_field(*file, "mimeType");
            // `path` refers into `made` and holds only until the next emplace_back; the record
            // below copies the text. The name is entered before the file exists so that save() can
            // clean up.
            const std::string& path
                = made.emplace_back(data_names::new_upload(edit_asset_extension_for_mime(type)));
            share_work_file(state_, require_str_field(*file, "filePath"), path);
            const std::string now = format_now_rfc3339();
            copies.push_back({{"id", new_uuid()}, {"generationId", base_["id"]}, {"kind", "input"},
                {"workflowState", nullptr}, {"filePath", path}, {"mimeType", type},
                {"width", get_json_member(*file, "width")}, {"height", get_json_member(*file, "height")},
                {"sortOrder", copies.size() + 1}, {"createdAt", now}, {"updatedAt", now}});
        }
        return copies;
    }

    /// The work with its `assets`, as the request found it. Throws ApiError when it is no longer that.
    Json load_unchanged(const DataLock& lock) const
    {
        if (find_local_user_id(*load_app_data(lock)) != user_id_) throw ApiError(404, "局部编辑记录不存在");
        const SharedWorks stored = load_works(lock);
        const std::string& id = get_json_str(base_, "id");
        // Points into `stored`, which therefore has to live until the record has been copied.
        const Work* const found = stored->find(id, user_id_);
        Json work = found ? found->record() : Json();
        if (found) work["assets"] = stored->file_records(id);
        // `!found` must stay first, since the later conditions read from a work that would be
        // null. A save from another window shows in the changed edit or in the output's new path.
        if (!found || !json_equal(get_json_member(work, "localEdit"), base_["localEdit"]) || is_public(work)
            || find_output(work["assets"]) == work["assets"].end()) {
            throw ApiError(409, "记录已变更，请刷新后重试");
        }
        return work;
    }

    // The id alone would not do: commit() keeps it and changes only the path, so the path tells
    // one save from the next.
    Json::iterator find_output(Json& files) const
    {
        return std::ranges::find_if(files, [&](const Json& file) {
            return json_equal(get_json_member(file, "id"), get_json_member(*output_, "id"))
                && json_equal(get_json_member(file, "filePath"), get_json_member(*output_, "filePath"));
        });
    }

    /// Adds the names of the files that the work had before to `replaced`.
    Json commit(const std::string& path, const Json& copies, FileNames& replaced) const
    {
        // One lock covers the check and the change, so no other save can come between. The work
        // starts from the stored record, not from `base_`, which preserves changes made to its
        // other fields meanwhile.
        const DataLock lock(state_);
        Json work = load_unchanged(lock);
        Json files = std::move(work["assets"]);
        work.erase("assets");
        const auto output = find_output(files);
        const std::string& id = get_json_str(base_, "id");

        const Json& edit = base_["localEdit"];
        // Has to be noted before the update overwrites the path.
        replaced.push_back(get_json_str(*output, "filePath"));
        output->update({{"filePath", path}, {"mimeType", "image/png"}, {"width", edit["sourceWidth"]},
            {"height", edit["sourceHeight"]}, {"updatedAt", format_now_rfc3339()}});
        if (has_regions_) {
            // Of inputs numbered 0, 1 and 2 the first stays and the others make way for the
            // copies. An input without a number counts as 0 and stays. Erasing invalidates
            // `output`, which must not be used after this.
            std::erase_if(files.get_ref<Json::array_t&>(), [&](const Json& file) {
                const bool is_of_region = get_json_str(file, "kind") == "input"
                    && as_unsigned(get_json_member(file, "sortOrder")).value_or(0) > 0;
                if (is_of_region) replaced.push_back(get_json_str(file, "filePath"));
                return is_of_region;
            });
            files.insert(files.end(), copies.begin(), copies.end());
        }
        work["localEdit"] = describe_edit();

        change_works(lock, [&](Works& works) {
            works.put(work);
            works.put_files(id, files);
            if (has_regions_) archive_sources(works);
        });
        // The files are stored apart from the record and return to it only for the answer.
        work["assets"] = std::move(files);
        return work;
    }

    Json describe_edit() const
    {
        const Json& first = regions_.front().region;
        // Without `intermediate` the work counts as a picture of its own, so a later composition
        // that uses it does not archive it. `colorMatch` returns below only in the single form.
        Json edit = copy_without(base_["localEdit"], {"intermediate", "historyArchived", "colorMatch"});
        edit["state"] = "saved";
        // The settings of the first region also stand at the top of the edit, even when there are
        // several.
        for (const char* key : {"featherPercent", "colorAdjustments", "alignment"}) edit[key] = first[key];
        if (!has_regions_) {
            edit["colorMatch"] = color_match_;
            return edit;
        }
        for (const char* key : {"selection", "context"}) edit[key] = first[key];
        edit["regions"] = Json::array();
        for (const RegionPatch& patch : regions_) edit["regions"].push_back(patch.region);
        return edit;
    }

    /// The history no longer lists what was only generated to become part of this picture.
    void archive_sources(Works& works) const
    {
        // The set marks a work once even if several regions or versions come from it. With base A
        // and a region from B with versions B and C, only B and C remain.
        std::set<std::string> ids;
        for (const RegionPatch& patch : regions_) {
            ids.insert(get_json_str(patch.region, "generationId"));
            for (const Json& version : get_json_array(patch.region, "versions"))
                ids.insert(get_json_str(version, "generationId"));
        }
        ids.erase(get_json_str(base_, "id"));
        for (const std::string& id : ids) {
            const Work* const found = works.find(id, user_id_);
            // A source may have been deleted; the picture has its own copies of the files.
            if (!found) continue;
            Json work = found->record();
            if (!get_json_flag(get_json_member(work, "localEdit"), "intermediate") || is_public(work))
                continue;
            work["localEdit"]["historyArchived"] = true;
            works.put(work);
        }
    }

    AppState& state_;
    // Members are initialised in the order declared here: the reader takes the user's id, and
    // `base_` refers to what the reader finds. Reordering them would use members before they
    // exist.
    std::string user_id_;
    RegionReader reader_;
    const Json& base_; // as the request found it
    bool has_regions_ = false;
    // This and `output_` point into `base_`.
    const Json* source_ = nullptr;
    const Json* output_ = nullptr;
    Json color_match_;
    std::vector<Json> settings_; // of each region
    std::vector<RegionPatch> regions_;
};

}

http::Response handle_compose_local_edit(AppState& state, const http::Request& request)
{
    const Json body = request.json();
    const auto user_id = find_local_user_id(*load_app_data(state));
    if (!user_id) throw ApiError(404, "本机用户不存在");
    return http::json(200, {{"generation", Composition(state, *user_id, body).save()}});
}
