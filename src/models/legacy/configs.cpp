#include "models/legacy/configs.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "base/error.h"
#include "base/time.h"

namespace {

constexpr std::string_view media_kinds[] = {"image", "video", "audio", "3d", "text"};

constexpr const char* trimmed_texts[] = {
    "upstreamModelId", "responsesModelId", "upstreamPath", "baseUrl", "apiKey", "videoV1VideoReferenceField"};
constexpr const char* optional_flags[] = {"localEditEnabled", "workbenchEnabled", "canvasEnabled"};
constexpr const char* prices[] = {"pricePerImageYuan", "pricePerVideoYuan"};
constexpr const char* times[] = {"createdAt", "updatedAt"};

template <class Table>
bool is_listed(const Json& value, const Table& table)
{
    return value.is_string() && std::ranges::count(table, value.get_ref<const std::string&>());
}

Json trimmed_or_null(const Json& value)
{
    std::string text = get_trimmed_str(value);
    return text.empty() ? Json(nullptr) : Json(std::move(text));
}

/// Older versions stored some lists as their JSON text.
Json read_list(const Json& value)
{
    if (!value.is_string()) return value;
    try {
        return parse_json(value.get_ref<const std::string&>());
    } catch (const InternalError&) {
        return nullptr;
    }
}

/// The number rounded down; null for everything else.
Json whole_number(const Json& value)
{
    if (!value.is_number()) return nullptr;
    const double number = std::floor(value.get<double>());
    if (!std::isfinite(number)) return nullptr;
    if (number >= 0x1p63) return INT64_MAX;
    if (number < -0x1p63) return INT64_MIN;
    return static_cast<std::int64_t>(number);
}

Json normalize_resolutions(const Json& value)
{
    Json resolutions = Json::array();
    const Json list = read_list(value);
    if (list.is_array()) {
        std::copy_if(list.begin(), list.end(), std::back_inserter(resolutions),
            [](const Json& resolution) { return resolution.is_string(); });
    }
    return value.is_array() || !resolutions.empty() ? resolutions : Json::array({"1K"});
}

Json normalize_capabilities(const Json& value, const Json& media_kind)
{
    Json capabilities = Json::array();
    if (value.is_array()) {
        std::copy_if(value.begin(), value.end(), std::back_inserter(capabilities),
            [](const Json& kind) { return is_listed(kind, media_kinds); });
    }
    return capabilities.empty() ? Json::array({media_kind}) : capabilities;
}

Json normalize_extra_form_fields(const Json& value)
{
    Json fields = Json::array();
    const Json list = read_list(value);
    if (!list.is_array()) return fields;
    for (const Json& entry : list) {
        std::string key = get_trimmed_str(entry, "key");
        if (key.empty()) continue;
        const Json& content = get_json_member(entry, "value");
        Json field = entry;
        field["key"] = std::move(key);
        if (content.is_null())
            field["value"] = "";
        else if (!content.is_string())
            field["value"] = json_value_to_string(content);
        field["enabled"] = get_json_member(entry, "enabled") != false;
        fields.push_back(std::move(field));
    }
    return fields;
}

}

Json normalize_legacy_model_config(const Json& record)
{
    std::string id = get_trimmed_str(record, "id");
    if (id.empty()) throw InternalError("本机模型配置格式无效，原数据已保留");
    const auto field = [&](const char* key) -> const Json& { return get_json_member(record, key); };

    Json config = record;
    config.emplace("label", "");
    config.emplace("description", "");
    config.emplace("videoFamily", nullptr);
    config.emplace("videoV1FrameFieldMode", nullptr);

    config["enabled"] = field("enabled") != false;
    config["protocol"] = get_trimmed_str(field("protocol"));
    if (config["protocol"] == "") config["protocol"] = "google-v1beta-image";
    if (id.starts_with("adai-")) config["protocol"] = "adai-v3-async-image";
    config["id"] = std::move(id);

    config["mediaKind"] = field("mediaKind") == "video" ? "video" : "image";
    config["resolutions"] = normalize_resolutions(field("resolutions"));
    config["capabilities"] = normalize_capabilities(field("capabilities"), config["mediaKind"]);
    for (const char* key : trimmed_texts) config[key] = trimmed_or_null(field(key));
    if (!is_listed(field("authMode"), legacy_auth_modes)) config["authMode"] = nullptr;
    for (const char* key : optional_flags) {
        if (!field(key).is_boolean()) config.erase(key);
    }

    config["videoMaxReferenceImages"] = whole_number(field("videoMaxReferenceImages"));
    config["maxReferenceImages"] = whole_number(field("maxReferenceImages"));
    if (config["maxReferenceImages"] < 0) config["maxReferenceImages"] = nullptr;
    config["sortOrder"] = whole_number(field("sortOrder"));
    if (config["sortOrder"].is_null()) config["sortOrder"] = 0;

    for (const char* key : prices) {
        const Json& price = field(key);
        const bool usable = price.is_number() && std::isfinite(price.get<double>());
        config[key] = usable ? Json(price.get<double>()) : Json(nullptr);
    }
    if (!field("imagePricesYuan").is_object()) config["imagePricesYuan"] = Json::object();
    config["videoV1Multipart"] = field("videoV1Multipart") == true;
    config["videoV1ExtraFormFields"] = normalize_extra_form_fields(field("videoV1ExtraFormFields"));
    for (const char* key : times) {
        if (!field(key).is_string()) config[key] = format_now_rfc3339();
    }
    return config;
}
