#include "generation/references.h"

#include <algorithm>
#include <optional>

#include "base/error.h"
#include "base/hash.h"
#include "base/text.h"
#include "image/decode.h"
#include "providers/families.h"
#include "providers/video.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/media_types.h"
#include "records/work_files.h"
#include "store/app_data.h"
#include "store/data_folder.h"
#include "store/digests.h"

namespace {

constexpr std::size_t max_descriptors = 20;

FormFilePart make_part(std::string field, std::string file_name, std::string type, std::string bytes)
{
    return {std::move(field), std::move(file_name), std::move(type),
        std::make_shared<const std::string>(std::move(bytes))};
}

FormFilePart find_new_file(const std::vector<FormFilePart>& files, const std::string& field)
{
    const auto file = std::ranges::find(files, field, &FormFilePart::field_name);
    if (file == files.end()) throw ApiError(400, "替换后的参考图读取失败");
    return *file;
}

FormFilePart read_library_entry(AppState& state, const Json& descriptor)
{
    const SharedJson document = load_app_data(state);
    const std::string& id = require_str_field(descriptor, "libraryItemId");
    const bool current = get_json_member(*document, "referenceLibrary").is_array();
    const Json& library = get_json_array(*document, current ? "referenceLibrary" : "referenceLibraryItems");
    const auto entry = std::ranges::find_if(library, [&](const Json& item) {
        return get_json_str(item, "id") == id && get_json_member(item, "delistedAt").is_null();
    });
    if (entry == library.end()) throw ApiError(404, "参考图资料不存在或已下架");
    const Json& type = get_json_member(*entry, "imageMimeType");
    return make_part("library", "library.png", type.is_string() ? type.get<std::string>() : "image/png",
        read_asset_file(state, require_str_field(*entry, "imagePath")));
}

std::vector<FormFilePart> read_described(
    AppState& state, const Json& descriptors, const std::vector<FormFilePart>& files)
{
    const ApiError invalid(400, "参考图参数无效");
    if (!descriptors.is_array() || descriptors.size() > max_descriptors) throw invalid;
    std::vector<FormFilePart> references;
    for (const Json& descriptor : descriptors) {
        const std::string& kind = get_json_str(descriptor, "kind");
        if (kind == "existing")
            references.push_back(resolve_reference_asset(state, require_str_field(descriptor, "assetId")));
        else if (kind == "new")
            references.push_back(find_new_file(files, require_str_field(descriptor, "fileField")));
        else if (kind == "library")
            references.push_back(read_library_entry(state, descriptor));
        else
            throw invalid;
    }
    return references;
}

std::vector<FormFilePart> collect_reference_file_parts(const std::vector<FormFilePart>& files)
{
    std::vector<FormFilePart> references;
    std::ranges::copy_if(files, std::back_inserter(references), [](const FormFilePart& file) {
        return file.field_name == "referenceFiles" || file.field_name.starts_with("referenceFile:");
    });
    return references;
}

/// The picture that the edit of a canvas changes.
FormFilePart read_canvas_source(AppState& state, const Json& job)
{
    const SharedJson canvas = load_edit_canvas(state, get_json_str(job, "canvasId"));
    const std::string& asset_id = require_str_field(get_json_member(job, "source"), "assetId");
    EditAsset source = read_edit_asset(state, *canvas, asset_id);
    return make_part(
        "source", "source.png", require_str_field(source.record, "mimeType"), std::move(source.bytes));
}

std::uint64_t reference_limit(const UpstreamRoute& route)
{
    const auto limit = as_unsigned(get_json_member(route.extra, "maxReferenceImages"));
    return limit ? std::min<std::uint64_t>(*limit, 20) : find_model_family(route).most_pictures;
}

std::optional<FormFilePart> find_canvas_node_mask(const std::vector<FormFilePart>& files)
{
    const auto mask = std::ranges::find(files, "canvasNodeMask", &FormFilePart::field_name);
    return mask == files.end() ? std::nullopt : std::optional(*mask);
}

}

void check_picture_count(const UpstreamRoute& route, std::size_t count)
{
    const std::uint64_t limit = reference_limit(route);
    if (count > limit) {
        throw ApiError(
            400, limit == 0 ? "当前模型不接受参考图，请移除图像或换用其他模型" : "参考图数量超过模型限制");
    }
    if (get_json_str(route.extra, "mediaKind") == "video") check_film_pictures(route, count);
}

void collect_references(AppState& state, GenerationOrder& order)
{
    const std::vector<FormFilePart>& files = order.files.form_files;
    std::vector<FormFilePart>& references = order.files.references;
    const std::string& descriptors = form_text_field(order.texts, "referenceDescriptors");
    if (!descriptors.empty()) {
        references = read_described(state, parse_json(descriptors), files);
    } else {
        references = collect_reference_file_parts(files);
        for (const std::string_view id : split(form_text_field(order.texts, "referenceAssetIds"), ',')) {
            if (!trim(id).empty()) references.push_back(resolve_reference_asset(state, id));
        }
    }
    if (references.empty() && order.canvas_job.is_object()
        && !get_json_member(order.canvas_job, "outpaint").is_object()) {
        references.push_back(read_canvas_source(state, order.canvas_job));
    }

    check_picture_count(order.route, references.size());
    for (const FormFilePart& reference : references) {
        if (!reference.content_type.starts_with("image/")) throw ApiError(400, "原图与参考图须为有效图片");
        check_image_decodes(*reference.bytes);
    }
    order.files.mask = find_canvas_node_mask(files);
    const std::string& local_edit = form_text_field(order.texts, "localEdit");
    if (!local_edit.empty()) order.local_edit = parse_json(local_edit);
}

FormFilePart resolve_reference_asset(AppState& state, std::string_view asset_id)
{
    const auto user_id = find_local_user_id(*load_app_data(state));
    if (!user_id) throw ApiError(404, "本机用户不存在");
    const SharedWorks works = load_works(state);
    const WorkFile* const file = works->find_file(asset_id);
    if (!file) throw ApiError(404, "参考素材不存在");
    if (!works->find(file->work_id, *user_id)) throw ApiError(404, "参考素材不存在或无权访问");

    const Json asset = file->record();
    std::string bytes = read_asset_file(state, require_str_field(asset, "filePath"));
    const std::string& type = require_str_field(asset, "mimeType");
    const std::string_view extension = edit_asset_extension_for_mime(type);
    return make_part("existing", std::string(asset_id).append(".").append(extension), type, std::move(bytes));
}

Json save_uploaded_input(AppState& state, const FormFilePart& reference, std::uint64_t sort_order)
{
    const std::string_view extension = edit_asset_extension_for_mime(reference.content_type);
    const std::string path = data_names::new_upload(extension);
    // The page has read it from here, and a photo has 50 MB.
    auto& digests = state.shared<DigestTable>();
    if (const auto stored = digests.find(sha256_hex(*reference.bytes))) {
        share_work_file(state, stored->native(), path);
    } else {
        save_work_file(state, path, *reference.bytes);
        digests.digest(data_path(state, path));
    }
    return {{"kind", "input"}, {"mimeType", reference.content_type}, {"filePath", path},
        {"sortOrder", sort_order}};
}
