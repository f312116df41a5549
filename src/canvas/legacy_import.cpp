#include <algorithm>
#include <optional>
#include <unordered_map>

#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "canvas/common.h"
#include "canvas/handlers.h"
#include "canvas/legacy_regions.h"
#include "canvas/upload_form.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/new_canvas.h"
#include "records/own_works.h"
#include "records/work_files.h"
#include "store/app_data.h"
#include "store/files.h"

namespace {

constexpr std::size_t longest_regions_text = 200'000;
constexpr std::size_t max_regions = 12;
constexpr std::size_t max_items = 200;
constexpr std::size_t longest_title = 100;
constexpr std::uint64_t smallest_selection = 16;

constexpr double widest_base = 900; // on the canvas, like all that follow
constexpr double widest_reference = 240;
constexpr double gap_after_base = 60;
constexpr double gap_after_version = 40;
constexpr double gap_after_reference = 30;
constexpr double gap_between_rows = 100;

/// What the user asked for, and where it is taken from.
struct Source {
    AppState& state;
    const std::string user;
    const UploadForm form;
    const SharedJson data;
    const SharedWorks works;
    const Json work; // null without one
    const Json files; // of the work
};

/// A picture that lies with the new canvas.
struct Picture {
    std::string asset_id;
    std::uint32_t width;
    std::uint32_t height;
};

/// The pictures of the new canvas. One that is used several times is stored once.
class Pictures {
public:
    Pictures(const Source& source, const Json& canvas)
        : source_(source)
        , canvas_(canvas)
    {
    }

    Picture store(std::string_view bytes)
    {
        const PngPicture picture = convert_image_to_png(bytes);
        // Nobody knows this canvas yet, so no lock is needed.
        const Json asset = store_canvas_asset(source_.state, canvas_, picture.png, "image/png");
        return {get_json_str(asset, "id"), picture.width, picture.height};
    }

    /// A picture of the history or, without an id, a file of the form.
    Picture get(const std::string& asset_id, const std::string& file_field = {})
    {
        const std::string& key = asset_id.empty() ? file_field : asset_id;
        const auto known = stored_.find(key);
        if (known != stored_.end()) return known->second;
        return stored_.emplace(key, asset_id.empty() ? store_file(file_field) : store_history(asset_id))
            .first->second;
    }

private:
    Picture store_history(const std::string& asset_id)
    {
        return store(load_own_work_file(source_.state, *source_.works, source_.user, asset_id));
    }

    Picture store_file(const std::string& field)
    {
        const UploadedFile* const file = field.empty() ? nullptr : source_.form.file(field);
        if (!file) throw bad_request_error("旧草稿参考图无效");
        return store(file->bytes);
    }

    const Source& source_;
    const Json& canvas_;
    std::unordered_map<std::string, Picture> stored_;
};

std::string read_library_picture(const Source& source, const std::string& id)
{
    for (const char* library : {"referenceLibrary", "referenceLibraryItems"}) {
        for (const Json& entry : get_json_array(*source.data, library)) {
            if (get_json_str(entry, "id") == id && get_json_member(entry, "delistedAt").is_null())
                return read_file(resolve_data_file_path(source.state, get_json_str(entry, "imagePath")));
        }
    }
    throw make_not_found_error("素材库图片不存在");
}

/// The picture of the history that the work begins with.
std::optional<std::string> find_base_asset(const Source& source)
{
    if (const std::string* const asked = source.form.text("existingAssetId")) return *asked;
    if (source.work.is_null()) return std::nullopt;
    const Json id = find_input_asset_id(source.files, 0);
    return id.is_string() ? std::optional(id.get<std::string>()) : std::nullopt;
}

struct BaseImage {
    std::string name;
    std::string bytes;
};

BaseImage read_base_image(const Source& source)
{
    if (const UploadedFile* const file = source.form.file("file")) return {file->file_name, file->bytes};

    if (const auto id = find_base_asset(source))
        return {"AI 改图", load_own_work_file(source.state, *source.works, source.user, *id)};
    if (const std::string* const entry = source.form.text("libraryItemId"))
        return {"素材库改图", read_library_picture(source, *entry)};
    throw bad_request_error("请选择图片");
}

Json read_regions(const Source& source)
{
    const ApiError invalid = bad_request_error("旧草稿数据无效");
    Json regions;
    if (const std::string* const text = source.form.text("legacyRegions")) {
        if (text->size() > longest_regions_text) throw bad_request_error("旧草稿数据过大");
        try {
            regions = parse_json(*text);
        } catch (const InternalError&) {
            throw invalid;
        }
    } else {
        regions = legacy_regions_of_work(source.work, source.files);
    }
    if (!regions.is_array() || regions.size() > max_regions) throw invalid;
    return regions;
}

Json make_item(const char* kind, const Picture& picture, const Json& x, const Json& y, double width)
{
    return {{"id", new_uuid()}, {"kind", kind}, {"assetId", picture.asset_id}, {"x", x}, {"y", y},
        {"width", width}, {"height", picture.height * width / picture.width}, {"sourceWidth", picture.width},
        {"sourceHeight", picture.height}, {"visible", true}};
}

void check_selection(const Json& selection, const Picture& base)
{
    const auto fits = [&](const char* position, const char* length, std::uint64_t whole) {
        const auto begin = as_unsigned(get_json_member(selection, position));
        const auto size = as_unsigned(get_json_member(selection, length));
        return begin && size && *size >= smallest_selection && *size <= whole && *begin <= whole - *size;
    };
    if (!fits("x", "width", base.width) || !fits("y", "height", base.height))
        throw bad_request_error("旧草稿选区超出原图范围，请先在旧编辑器确认图片尺寸");
}

/// Every version of the region's patch; the current one may be missing among them.
Json list_versions(const Json& region)
{
    Json versions = get_json_array(region, "versions");
    const Json& current = get_json_member(region, "patchAssetId");
    const bool known = std::ranges::any_of(versions,
        [&](const Json& version) { return json_equal(get_json_member(version, "patchAssetId"), current); });
    if (current.is_string() && !known) {
        versions.push_back({{"patchAssetId", current}, {"prompt", get_json_member(region, "prompt")},
            {"modelId", get_json_member(region, "modelId")}});
    }
    return versions;
}

/// The base image with the region's selection, then its versions and its references, in one row.
void add_region(Json& items, const Json& region, std::size_t number, const Picture& base, Pictures& pictures)
{
    const Json& base_item = items.front();
    const double base_width = base_item["width"];
    Json item = base_item;
    item["id"] = new_uuid();
    item["y"] = (base_item["height"].get<double>() + gap_between_rows) * double(number);
    item["operation"] = "旧选区 " + std::to_string(number);
    if (region.is_object()) {
        for (const char* key : {"selection", "prompt", "modelId"}) {
            if (region.contains(key)) item[key] = region[key];
        }
        if (region.contains("label")) item["operation"] = region["label"];
    }
    if (item.contains("selection")) {
        check_selection(item["selection"], base);
        item["baseSelection"] = item["selection"];
        item["selectionBase"] = "rect";
    }
    const Json source_id = item["id"], y = item["y"];
    items.push_back(std::move(item));

    double x = base_width + gap_after_base;
    int version_number = 0;
    for (const Json& version : list_versions(region)) {
        const Picture picture = pictures.get(get_json_str(version, "patchAssetId"));
        const double width = std::min(base_width, base_width * picture.width / base.width);
        Json result = make_item("result", picture, x, y, width);
        result["sourceId"] = source_id;
        result["operation"] = "旧区域版本 " + std::to_string(++version_number);
        result["prompt"] = get_json_member(version, "prompt");
        result["modelId"] = get_json_member(version, "modelId");
        items.push_back(std::move(result));
        x += width + gap_after_version;
    }
    for (const Json& reference : get_json_array(region, "references")) {
        const Picture picture
            = pictures.get(get_json_str(reference, "assetId"), get_json_str(reference, "fileField"));
        const double width = std::min(double(picture.width), widest_reference);
        Json image = make_item("image", picture, x, y, width);
        image["sourceId"] = source_id;
        image["operation"] = "旧选区参考图";
        items.push_back(std::move(image));
        x += width + gap_after_reference;
    }
}

/// The whole pictures that the work ended with, all beside the base image.
void add_results(Json& items, const Source& source, Pictures& pictures)
{
    const Json& work = source.work;
    const Json base_item = items.front();
    const double width = base_item["width"];
    for (const Json& asset : source.files) {
        if (get_json_str(asset, "kind") != "output" || !get_json_str(asset, "mimeType").starts_with("image/"))
            continue;
        const Picture picture = pictures.get(get_json_str(asset, "id"));
        Json result = make_item("result", picture, width + gap_after_base, base_item["y"], width);
        result["sourceId"] = base_item["id"];
        result["operation"] = "旧作品完整结果";
        result["prompt"] = get_json_member(work, "prompt");
        result["modelId"] = get_json_member(work, "modelId");
        items.push_back(std::move(result));
    }
}

/// The first item with a selection, else the base image.
Json choose_selected(const Json& items)
{
    const auto selected = std::ranges::find_if(
        items, [](const Json& item) { return get_json_member(item, "selection").is_object(); });
    return get_json_member(selected == items.end() ? items.front() : *selected, "id");
}

}

http::Response import_legacy_work(AppState& state, const http::Request& request)
{
    const auto parts = request.form();
    const std::string user = ensure_local_user(state);
    UploadForm form = read_upload_form(*parts);
    // All that follows works with the history as it is now. Converting the pictures takes long, so the lock
    // is free meanwhile.
    const SharedJson data = load_app_data(state);
    const SharedWorks works = load_works(state);

    const std::string* const project = form.text("projectId");
    const Json project_id = project && !project->empty() ? Json(*project) : Json();
    if (!user_project_exists(*data, user, project_id)) throw bad_request_error("项目不存在");
    const std::string* const generation_id = form.text("generationId");
    const Work* const work = generation_id ? works->find(*generation_id, user) : nullptr;
    if (generation_id && !work) throw make_not_found_error("旧作品不存在");
    const Source source{state, user, std::move(form), data, works, work ? work->record() : Json(),
        work ? works->file_records(*generation_id) : Json::array()};

    const BaseImage base_image = read_base_image(source);
    Json canvas = new_canvas_document(user, project_id);
    NewCanvasFolder folder(state, canvas);
    Pictures pictures(source, canvas);
    const Picture base = pictures.store(base_image.bytes);
    Json items = Json::array({make_item("image", base, 0, 0, std::min(double(base.width), widest_base))});
    std::size_t number = 0;
    for (const Json& region : read_regions(source)) add_region(items, region, ++number, base, pictures);
    if (work) add_results(items, source, pictures);
    if (items.size() > max_items) throw bad_request_error("旧草稿版本过多，请分区域导入");

    canvas["title"] = first_code_points(base_image.name.substr(0, base_image.name.rfind('.')), longest_title);
    canvas["revision"] = 1;
    canvas["state"]["selectedId"] = choose_selected(items);
    canvas["state"]["items"] = std::move(items);
    const Json id = canvas["id"];
    write_canvas(DataLock(state), std::move(canvas));
    folder.keep();
    return http::json(201, {{"canvasId", id}});
}
