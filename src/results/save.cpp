#include "results/save.h"

#include <algorithm>

#include "base/error.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "media/recording.h"
#include "providers/fit_pictures.h"
#include "records/history.h"
#include "records/journals.h"
#include "records/media_types.h"
#include "records/work_files.h"
#include "results/cutout.h"
#include "results/download.h"
#include "results/edit_result.h"
#include "results/posters.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

std::uint64_t output_index(const Json& output, std::size_t place)
{
    return as_unsigned(get_json_member(output, "index")).value_or(place);
}

bool is_saved(const Json& output)
{
    return get_json_member(output, "savedAsset").is_object() && !get_json_flag(output, "cutoutRejected");
}

/// Turns the fetched results of one journal into files.
class ResultFiles {
public:
    ResultFiles(AppState& state, Json& journal)
        : state_(state)
        , journal_(journal)
    {
    }

    /// What is stored is noted in the journal even if a later result fails.
    void store_all()
    {
        try {
            store_each();
        } catch (...) {
            if (has_stored_) save_generation_journal(state_, journal_);
            throw;
        }
        if (has_stored_) save_generation_journal(state_, journal_);
    }

    std::string refusal; // see SavedResults
    std::vector<std::string> damages; // why files could not be read as pictures or films

private:
    void store_each()
    {
        const bool is_video = get_json_str(journal_, "mediaKind") == "video";
        Json& outputs = journal_["outputs"];
        for (std::size_t i = 0; i < outputs.size(); ++i) {
            Json& output = outputs[i];
            if (get_json_flag(output, "cutoutRejected") || is_saved(output)
                || !get_json_member(output, "provisionalPath").is_string()) {
                continue;
            }
            const std::uint64_t index = output_index(output, i);
            const std::string fetched = fetched_path(output, index);
            if (!identify_file(data_path(state_, fetched))) {
                require_data_folder(state_); // else all files are missing
                fetch_again(output, InternalError("已下载的结果丢失"));
            } else if (is_video)
                store_film(output, index, fetched);
            else
                store_picture(output, index, read_asset_file(state_, fetched));
        }
    }

    /// The provider's address may still work.
    void fetch_again(Json& output, const InternalError& damage)
    {
        output.erase("provisionalPath");
        damages.push_back(damage.full_text());
    }

    std::string stored_path(std::string_view folder, std::uint64_t index, std::string_view extension) const
    {
        return data_names::stored_result(folder, get_json_str(journal_, "generationId"), index, extension);
    }

    std::string fetched_path(const Json& output, std::uint64_t index) const
    {
        const std::string path = data_names::journal_result(require_str_field(journal_, "key"), index);
        if (get_json_str(output, "provisionalPath") != path) throw ApiError(400, "恢复记录输出路径无效");
        return path;
    }

    /// Most films are not read for that.
    std::optional<std::string> repack(const std::string& fetched) const
    {
        const auto file = data_path(state_, fetched);
        if (!needs_repacking(read_file(file, recording_head))) return std::nullopt;
        return repack_recording(state_, read_file(file));
    }

    void store_film(Json& output, std::uint64_t index, const std::string& fetched)
    {
        const std::string path = stored_path("videos", index, "mp4");
        std::error_code ignored; // mostly there is none
        std::filesystem::remove(data_path(state_, path), ignored);
        if (const auto whole = repack(fetched))
            save_work_file(state_, path, *whole);
        else
            share_work_file(state_, fetched, path);
        note_stored(output, path, "video/mp4");
    }

    void store_picture(Json& output, std::uint64_t index, const std::string& bytes)
    {
        EditResult result;
        {
            const PictureSlot slot({bytes});
            Image picture;
            try {
                picture = decode_image_limited(bytes);
            } catch (const InternalError& error) {
                return fetch_again(output, error);
            }
            cut_out_source(journal_, picture);
            try {
                apply_cutout(state_, journal_, picture);
            } catch (const CutoutRejected& error) {
                output["cutoutRejected"] = true;
                output["pendingImageUrl"] = nullptr;
                journal_["errors"].push_back(error.full_text());
                return;
            }
            whiten_hidden(picture);
            result = {.png = encode_png(picture), .size = {picture.width(), picture.height()}};
        }
        finish_edit(state_, journal_, stored_path("uploads", index, "png"), result);
        if (!result.refusal.empty()) {
            refusal = result.refusal;
            journal_["errors"].push_back(refusal);
        }
        if (!result.patch.is_null()) journal_["inputAssets"].push_back(std::move(result.patch));
        const std::string path = stored_path("generated", index, "png");
        save_work_file(state_, path, result.png);
        note_stored(output, path, "image/png");
        output["savedAsset"].update({{"width", result.size.width}, {"height", result.size.height},
            {"precisionComposite", result.pasted_back}});
    }

    void note_stored(Json& output, const std::string& path, const std::string& mime_type)
    {
        output["savedAsset"] = {{"filePath", path}, {"mimeType", mime_type}, {"width", nullptr},
            {"height", nullptr}, {"precisionComposite", false}};
        // The text of a result that came inside an answer would make the journal large for good.
        if (get_json_str(output, "pendingImageUrl").starts_with("data:")) output["pendingImageUrl"] = nullptr;
        has_stored_ = true;
    }

    AppState& state_;
    Json& journal_;
    bool has_stored_ = false;
};

void add_posters(AppState& state, Json& outputs)
{
    for (Json& output : outputs) {
        if (!is_saved(output) || get_json_member(output, "savedPoster").is_object()) continue;
        const std::string& video = get_json_str(output["savedAsset"], "filePath");
        if (auto poster = make_video_poster(state, video)) output["savedPoster"] = std::move(*poster);
    }
}

HistoryFiles collect_files(const Json& journal)
{
    HistoryFiles files;
    const bool is_video = get_json_str(journal, "mediaKind") == "video";
    const Json& inputs = get_json_array(journal, "inputAssets");
    files.inputs.assign(inputs.begin(), inputs.end());

    std::vector<OutputFile> posters;
    const Json& outputs = journal["outputs"];
    for (std::size_t i = 0; i < outputs.size(); ++i) {
        if (!is_saved(outputs[i])) continue;
        const std::uint64_t index = output_index(outputs[i], i);
        files.outputs.push_back({is_video ? video_sort_order(index) : index, outputs[i]["savedAsset"]});
        const Json& poster = get_json_member(outputs[i], "savedPoster");
        if (is_video && poster.is_object()) posters.push_back({poster_sort_order(index), poster, true});
    }
    files.outputs.insert(files.outputs.end(), posters.begin(), posters.end());
    return files;
}

}

SavedResults save_recovered_outputs(AppState& state, Json& journal, bool still_expected)
{
    require_str_field(journal, "generationId");
    require_str_field(journal, "userId");
    check_history_takes(DataLock(state), journal); // else each call would store the results once more
    ResultFiles results(state, journal);
    results.store_all();
    if (!results.damages.empty()) {
        if (!still_expected && std::ranges::none_of(journal["outputs"], is_output_delivered)) {
            save_generation_journal(state, journal); // so that the next call fetches the result again
            throw ApiError(400, results.damages.front());
        }
        for (const std::string& damage : results.damages) note_failed_download(journal, damage);
        still_expected = true;
    }
    if (get_json_str(journal, "mediaKind") == "video") add_posters(state, journal["outputs"]);
    return SavedResults{save_work(state, journal, collect_files(journal), still_expected), results.refusal};
}

void remove_fetched_files(const AppState& state, const Json& journal)
{
    if (get_json_member(journal, "precisionDiagnosticInput").is_object()) return;
    const Json& outputs = journal["outputs"];
    for (std::size_t i = 0; i < outputs.size(); ++i) {
        if (!is_saved(outputs[i])) continue;
        const std::string path
            = data_names::journal_result(get_json_str(journal, "key"), output_index(outputs[i], i));
        std::error_code ignored; // what is left goes with the work
        std::filesystem::remove(data_path(state, path), ignored);
    }
}
