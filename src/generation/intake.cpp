#include "generation/intake.h"

#include <algorithm>

#include "base/charsets.h"
#include "base/error.h"
#include "base/number.h"
#include "base/text.h"
#include "generation/references.h"
#include "http/headers.h"
#include "image/decode.h"
#include "image/encode.h"
#include "image/picture_slot.h"
#include "media/recording.h"
#include "models/longest_prompt.h"
#include "records/jobs.h"

namespace {

constexpr std::uint64_t max_text_bytes = 128 * 1024;
constexpr std::size_t worth_compressing = 1 << 20;

/// The text in UTF-8, whatever character set its part declares.
std::string decode_text(std::string bytes, const std::string& content_type)
{
    const auto charset = http::header_parameter(content_type, "charset");
    if (!charset || equal_ignoring_ascii_case(*charset, "utf-8")) return make_valid_utf8(std::move(bytes));
    const auto text = text_in_charset(bytes, *charset);
    return text ? *text : make_valid_utf8(std::move(bytes));
}

/// The content of a part; nothing when it is longer than the limit, or the whole form is. One that breaks off
/// gives `message`.
std::optional<std::string> read_part(http::FormPart& part, std::uint64_t limit, const char* message)
{
    try {
        return part.read(limit);
    } catch (const http::Refusal& refusal) {
        if (refusal.status == 413) return std::nullopt;
        throw ApiError(400, message);
    }
}

http::FormPart* next_part(http::Form& form)
{
    try {
        return form.next();
    } catch (const http::Refusal&) {
        throw ApiError(400, "生成参数无效");
    }
}

bool is_picture(std::string_view content_type)
{
    return content_type.starts_with("image/");
}

void read_file_part(
    http::FormPart& part, const GenerationFormLimits& limits, std::vector<FormFilePart>& files)
{
    std::string type = part.content_type.value_or("application/octet-stream");
    std::uint64_t most = UINT64_MAX;
    if (!is_picture(type)) {
        std::uint64_t left = limits.bytes_of_all_files;
        for (const FormFilePart& file : files) {
            if (!is_picture(file.content_type)) left -= file.bytes->size();
        }
        most = std::min(limits.bytes_of_a_file, left);
    }
    auto bytes = read_part(part, most, "参考素材读取失败");
    if (!bytes || files.size() == limits.files) throw ApiError(413, "参考素材超过大小或数量限制");
    bytes->shrink_to_fit(); // it had room for the rest of the form
    if (type.starts_with("video/") || type.starts_with("audio/")) hide_origin(*bytes);
    files.push_back({part.name, *part.file_name, std::move(type),
        std::make_shared<const std::string>(std::move(*bytes))});
}

/// What the page draws on photos comes uncompressed: browsers take up to half a minute to compress it.
void compress_drawing(FormFilePart& file)
{
    const std::string& bytes = *file.bytes;
    if (bytes.size() < worth_compressing || image_media_type(bytes) != "image/png") return;
    const ImageSize size = read_image_size(bytes);
    if (bytes.size() < std::uint64_t(size.width) * size.height * 4) return;
    const PictureSlot slot({bytes});
    file.bytes = std::make_shared<const std::string>(encode_png(decode_image_limited(bytes), sent_png_level));
}

std::uint64_t read_quantity(const GenerationTextFields& texts)
{
    const std::uint64_t quantity = parse_u64(form_text_field(texts, "quantity")).value_or(1);
    if (quantity < 1 || quantity > 4) throw ApiError(400, "单次生成数量需为 1～4");
    return quantity;
}

std::string read_prompt(const GenerationTextFields& texts)
{
    // Forms write every line break as "\r\n".
    const std::string text = replace_all(form_text_field(texts, "prompt"), "\r\n", "\n");
    const std::string_view prompt = trim(text);
    const std::size_t length = count_code_points(prompt);
    if (length < 4 || length > longest_prompt) {
        throw ApiError(400, "请输入 4～" + std::to_string(longest_prompt) + " 字的有效提示词");
    }
    return std::string(prompt);
}

}

const std::string& form_text_field(const GenerationTextFields& fields, std::string_view name)
{
    static const std::string none;
    const auto field = fields.find(name);
    return field == fields.end() ? none : field->second;
}

GenerationForm read_generation_form(const http::Request& request, const GenerationFormLimits& limits)
{
    GenerationForm result;
    const auto form = request.form();
    while (auto* const part = next_part(*form)) {
        if (part->file_name) {
            read_file_part(*part, limits, result.files);
            continue;
        }
        auto text = read_part(*part, max_text_bytes, "生成参数无效");
        if (!text) throw ApiError(400, "生成参数过长");
        result.texts[part->name] = decode_text(std::move(*text), part->content_type.value_or(""));
    }
    return result;
}

GenerationOrder check_generation_order(
    AppState& state, std::string user_id, std::string request_id, GenerationForm form)
{
    GenerationOrder order{
        .user_id = std::move(user_id), .request_id = std::move(request_id), .texts = std::move(form.texts)};
    order.model_id = form_text_field(order.texts, "modelId");
    if (order.model_id.empty()) throw ApiError(400, "请选择模型");
    order.backups = resolve_upstream_routes(state, order.model_id);
    order.route = std::move(order.backups.front());
    order.backups.erase(order.backups.begin());
    order.prompt = read_prompt(order.texts);
    order.quantity = read_quantity(order.texts);

    const std::string& canvas_id = form_text_field(order.texts, "aiCanvasId");
    if (!canvas_id.empty()) {
        order.canvas_job = load_canvas_job(state, canvas_id, order.request_id);
        if (get_json_str(order.canvas_job, "modelId") != order.model_id)
            throw ApiError(400, "模型与画布任务不匹配");
    }
    std::ranges::for_each(form.files, compress_drawing);
    order.files.form_files = std::move(form.files);
    collect_references(state, order);
    return order;
}
