#include "records/pending_downloads.h"

#include "base/error.h"
#include "base/ids.h"
#include "base/url.h"
#include "store/data_folder.h"
#include "store/files.h"

std::filesystem::path resolve_pending_downloads_path(const AppState& state, std::string_view generation_id)
{
    if (!parse_uuid(generation_id)) throw ApiError(404, "这条历史记录不存在");
    return data_path(state, data_names::pending_download(generation_id));
}

std::vector<std::string> read_pending_downloads_record(const DataLock& lock, std::string_view generation_id)
{
    const auto path = resolve_pending_downloads_path(lock.state(), generation_id);
    const std::optional<Json> record = read_json_if_there(path);
    if (!record) return {};
    if (!record->is_array() || record->size() > 100) throw ApiError(400, "待下载图片记录无效");
    std::vector<std::string> urls;
    for (const Json& element : *record) {
        const auto url
            = element.is_string() ? parse_http_url(element.get_ref<const std::string&>()) : std::nullopt;
        if (!url || url->scheme != "https" || !url->username.empty() || !url->password.empty()) {
            throw ApiError(400, "待下载图片地址无效");
        }
        urls.push_back(element);
    }
    return urls;
}

std::vector<std::string> collect_pending_image_urls(const Json& outputs)
{
    std::vector<std::string> urls;
    if (!outputs.is_array()) return urls;
    for (const Json& output : outputs) {
        const Json& url = get_json_member(output, "pendingImageUrl");
        if (url.is_string() && !get_json_member(output, "savedAsset").is_object()) urls.push_back(url);
    }
    return urls;
}

void write_pending_downloads_file(const DataLock& lock, const Json& journal)
{
    const auto path
        = resolve_pending_downloads_path(lock.state(), require_str_field(journal, "generationId"));
    write_json_file(path, collect_pending_image_urls(get_json_member(journal, "outputs")));
}
