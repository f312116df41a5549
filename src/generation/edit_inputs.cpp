#include "generation/edit_inputs.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "generation/references.h"
#include "image/decode.h"
#include "image/draw.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "providers/protocols.h"
#include "records/canvas_assets.h"
#include "records/canvases.h"
#include "records/jobs.h"
#include "records/work_files.h"
#include "retouch/outpaint_frame.h"
#include "retouch/patch.h"
#include "retouch/precision_edit.h"
#include "retouch/selection.h"
#include "store/data_folder.h"

namespace {

FormFilePart make_png(const char* field, const char* file_name, std::string bytes)
{
    return {field, file_name, "image/png", std::make_shared<const std::string>(std::move(bytes))};
}

std::string size_text(std::uint32_t width, std::uint32_t height)
{
    return std::to_string(width) + "x" + std::to_string(height);
}

/// The canvas that a job edits.
class EditedCanvas {
public:
    EditedCanvas(AppState& state, const Json& job)
        : state_(state)
        , canvas_(load_edit_canvas(state, get_json_str(job, "canvasId")))
        , source_id_(require_str_field(get_json_member(job, "source"), "assetId"))
    {
    }

    std::string read(const std::string& asset_id) const
    {
        return read_edit_asset(state_, *canvas_, asset_id).bytes;
    }
    std::string read_source() const { return read(source_id_); }

private:
    AppState& state_;
    SharedJson canvas_;
    std::string source_id_;
};

/// The model gets the source within a white frame and fills what is white. An out-painting service gets the
/// source itself and the margins.
void frame_for_outpainting(AppState& state, GenerationOrder& order, Json& journal)
{
    const Json& offsets = get_json_member(order.canvas_job, "outpaint");
    const std::string file = EditedCanvas(state, order.canvas_job).read_source();
    const PictureSlot slot({file});
    const Image source = decode_image_limited(file);
    const OutpaintFrame frame = validate_outpaint_offsets(source.width(), source.height(), offsets);
    journal["outpaint"] = offsets;
    Image expanded;
    if (!find_provider_protocol(order.route.protocol).adds_margins) {
        expanded = Image(frame.width, frame.height, 0xFFFFFFFF);
        draw_over(expanded, source, frame.left, frame.top);
    }
    auto& references = order.files.references;
    references.insert(references.begin(),
        make_png("expanded", "expanded.png", encode_png(expanded.empty() ? source : expanded)));

    const std::string size = size_text(frame.width, frame.height);
    journal["nativeOutputSize"] = size;
    journal["prompt"] = "请仅填充新增区域，保留原图内容。目标画幅 " + size
        + "；原图位于 x=" + std::to_string(frame.left) + ",y=" + std::to_string(frame.top) + ",width="
        + std::to_string(source.width()) + ",height=" + std::to_string(source.height()) + "。" + order.prompt;
}

/// The model gets the whole source, and a mask that is transparent where it may change something.
void mask_for_precision_edit(AppState& state, GenerationOrder& order, Json& journal)
{
    const EditedCanvas canvas(state, order.canvas_job);
    const std::string file = canvas.read_source();
    const PictureSlot slot({file});
    const Image source = decode_image_limited(file);
    const std::uint32_t width = source.width(), height = source.height();
    SelectionMask mask = build_local_edit_mask([&](const std::string& id) { return canvas.read(id); },
        get_json_member(order.canvas_job, "source"), width, height);
    for (std::uint8_t& value : mask.values) value = 255 - value;
    order.files.mask = make_png("mask", "mask.png", encode_mask_png(mask));

    const FormFilePart sent = make_png("source", "source.png", encode_png(source));
    order.files.references.front() = sent;

    const Json frame{{"x", 0}, {"y", 0}, {"width", width}, {"height", height}, {"sourceWidth", width},
        {"sourceHeight", height}, {"outputWidth", width}, {"outputHeight", height}, {"version", 3},
        {"nativeMask", find_provider_protocol(order.route.protocol).takes_mask}};
    order.canvas_job = change_job_record(
        state, "jobs", order.canvas_job, {{"nativePrecisionCoverage", true}, {"precisionFrame", frame}});

    journal["nativeOutputSize"] = size_text(width, height);
    const std::string path = data_names::journal_sent_picture(get_json_str(journal, "key"));
    save_work_file(state, path, *sent.bytes);
    journal["precisionDiagnosticInput"] = {{"path", path}, {"mimeType", "image/png"}};
}

/// The selection with enough around it for the model to see where it belongs.
SelectionRect surround(const SelectionRect& selection, const Image& source)
{
    const double longer_side = std::max(selection.width, selection.height);
    const auto margin = std::uint32_t(std::max(64.0, std::round(0.12 * longer_side)));
    const std::uint32_t left = selection.x - std::min(selection.x, margin);
    const std::uint32_t top = selection.y - std::min(selection.y, margin);
    return {left, top, std::min(selection.x + selection.width + margin, source.width()) - left,
        std::min(selection.y + selection.height + margin, source.height()) - top};
}

/// The model gets only what is around the selection. The whole source is kept as the generation's input.
void crop_for_local_edit(AppState& state, GenerationOrder& order, Json& journal)
{
    if (order.files.references.empty() || order.quantity != 1)
        throw ApiError(400, "局部修改需要原图和单个生成结果");
    FormFilePart& reference = order.files.references.front();
    const PictureSlot slot({*reference.bytes});
    const Image source = decode_image_limited(*reference.bytes);
    Json edit = order.local_edit;
    const SelectionRect selection
        = parse_selection_rect(get_json_member(edit, "selection"), source.width(), source.height());
    const SelectionRect context = surround(selection, source);

    const Json& feather = get_json_member(edit, "featherPercent");
    edit["featherPercent"] = feather.is_number() ? Json(feather.get<double>()) : Json(5);
    edit["sourceWidth"] = source.width();
    edit["sourceHeight"] = source.height();
    edit["context"] = context.json();
    edit["state"] = "generated";
    // A result that could not be pasted back would be paid in vain.
    check_local_edit(edit, edit, source.width(), source.height());

    const Json input = save_uploaded_input(state, reference, 0);
    journal["inputAssets"] = Json::array({input});
    journal["localSourcePath"] = input["filePath"];
    journal["localEdit"] = std::move(edit);
    reference.bytes = std::make_shared<const std::string>(
        encode_png(crop(source, context.x, context.y, context.width, context.height)));
    reference.content_type = "image/png";
}

}

void prepare_edit_inputs(AppState& state, GenerationOrder& order, Json& journal)
{
    if (get_json_member(order.canvas_job, "outpaint").is_object())
        frame_for_outpainting(state, order, journal);
    if (get_json_flag(order.canvas_job, "precisionEdit")) mask_for_precision_edit(state, order, journal);
    if (order.local_edit.is_object()) crop_for_local_edit(state, order, journal);
}
