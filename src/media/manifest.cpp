#include "media/manifest.h"

#include <cstdlib>

#include "base/error.h"
#include "base/hash.h"
#include "base/resources.h"
#include "base/text.h"
#include "base/url.h"
#include "store/data_folder.h"
#include "store/digests.h"
#include "store/files.h"

namespace {

constexpr std::string_view file_address = "file://";

void measure_file(const AppState& state, MediaManifest& manifest)
{
    manifest.system_program = percent_decode(std::string_view(manifest.url).substr(file_address.size()));
    const auto file = identify_file(manifest.system_program);
    if (!file) return;
    manifest.bytes = file->size;
    manifest.sha256 = state.shared<DigestTable>().digest(manifest.system_program);
}

}

MediaManifest load_media_manifest(const AppState& state)
{
    const char* const file = std::getenv("LUMETRA_MEDIA_MANIFEST");
    const Json document
        = parse_json(file ? read_file(file) : std::string(resource_text("media/ffmpeg.json")));
    MediaManifest manifest{
        .release = require_str_field(document, "release"),
        .platform = require_str_field(document, "platform"),
        .url = require_str_field(document, "url"),
        .executable = require_str_field(document, "executable"),
    };
    if (manifest.url.starts_with(file_address)) {
        measure_file(state, manifest);
        return manifest;
    }
    const auto bytes = as_unsigned(get_json_member(document, "bytes"));
    if (!bytes) throw InternalError("参数 bytes 无效");
    manifest.bytes = *bytes;
    manifest.sha256 = ascii_lower(require_str_field(document, "sha256"));
    return manifest;
}

std::filesystem::path locate_media_tool(const AppState& state, const MediaManifest& manifest)
{
    return data_path(state,
        std::string(data_names::media_tools) + "/" + manifest.release + "-" + manifest.platform + "/"
            + manifest.executable);
}

void verify_media_tool(const std::filesystem::path& path, const MediaManifest& manifest)
{
    std::error_code failure;
    const auto file = std::filesystem::symlink_status(path, failure);
    if (failure) throw InternalError(failure);
    if (!is_regular_file(file) || std::filesystem::file_size(path, failure) != manifest.bytes) {
        throw InternalError("媒体工具文件大小校验失败，请重新下载");
    }
    Sha256 hash;
    read_file_pieces(path, [&](std::string_view piece) { hash.add(piece); });
    if (hash.finish() != manifest.sha256) throw InternalError("媒体工具 SHA-256 校验失败，请重新下载");
}
