#include "media/download.h"

#include <fcntl.h>
#include <unistd.h>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/hash.h"
#include "base/ids.h"
#include "base/number.h"
#include "http/client.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

/// Fills the file and returns the digest of what it got.
std::string receive(const MediaManifest& manifest, int file, const DownloadProgress& progress)
{
    Sha256 hash;
    std::uint64_t received = 0;
    http::Call call{.url = manifest.url, .timeout = 900s, .cancelled = progress.cancelled};
    call.allow_file = manifest.url.starts_with("file:");
    call.on_head = [&](int status, const http::Headers& headers) {
        if (status >= 400 && status <= 599) {
            throw InternalError("FFmpeg 下载服务器返回错误", InternalError("HTTP " + std::to_string(status)));
        }
        const auto length = headers.get("content-length");
        if (length && parse_u64(*length) != manifest.bytes) throw InternalError("媒体工具下载长度校验失败");
    };
    call.on_data = [&](std::string_view piece) {
        received += piece.size();
        if (received > manifest.bytes) throw InternalError("媒体工具下载大小超出固定版本");
        write_all(file, piece);
        hash.add(piece);
        progress.on_bytes(received);
        return true;
    };
    try {
        http::send(std::move(call));
    } catch (const http::CallError& error) {
        if (manifest.url.starts_with("file:") && !error.head_arrived) {
            throw InternalError("本机没有安装 ffmpeg，请先运行：sudo apt install ffmpeg", error);
        }
        throw InternalError(
            error.head_arrived ? "媒体工具下载中断" : "无法连接固定的 FFmpeg 下载地址", error);
    }
    return hash.finish();
}

void install(const fs::path& part, const fs::path& target)
{
    std::error_code failure;
    const fs::file_status old = fs::symlink_status(target, failure);
    if (fs::is_directory(old) || fs::is_symlink(old)) throw InternalError("媒体缓存包含异常文件");
    fs::rename(part, target, failure);
    if (failure) throw InternalError(failure);
}

}

void download_media_tool(
    const MediaManifest& manifest, const fs::path& target, const DownloadProgress& progress)
{
    create_folders(target.parent_path());
    fs::path part = target;
    part += "." + new_uuid() + ".tmp";
    try {
        Descriptor file(::open(part.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0755));
        const std::string digest = receive(manifest, file, progress);
        if (::fsync(file) != 0) throw_last_error();
        file.close(); // a program that is open for writing cannot be run
        progress.on_verifying();
        if (digest != manifest.sha256) {
            throw InternalError("媒体工具 SHA-256 校验失败，未安装或执行下载文件");
        }
        install(part, target);
    } catch (...) {
        std::error_code ignored;
        fs::remove(part, ignored);
        throw;
    }
}
