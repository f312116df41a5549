#include "desktop/export.h"

#include <future>
#include <thread>

#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/hash.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/url.h"
#include "desktop/export_name.h"
#include "desktop/navigation.h"
#include "http/client.h"
#include "server/guard.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

/// The user may think about the place for long, and a large film takes its time.
constexpr std::chrono::hours patience{24};

/// The user closed the dialog.
struct Canceled { };

struct Target {
    fs::path path;
    bool replaces = false; // a file that was there when the user chose it
    bool is_elsewhere = false; // the export folder is away
};

/// A name that no file there has, so that the second clip is not offered the name of the first.
std::string find_free_name(const fs::path& folder, const std::string& name)
{
    const auto [stem, extension] = split_extension(name);
    std::string free = name;
    for (int number = 1; identify_file(folder / free); ++number)
        free = stem + " (" + std::to_string(number) + ")" + extension;
    return free;
}

/// The same for the export folder, which may be away or not answer: then nothing. A disk that sleeps takes
/// some seconds to wake up.
std::optional<std::string> look_for_free_name(const fs::path& folder, const std::string& name)
{
    std::packaged_task<std::string()> search([=] {
        create_folders(folder);
        return find_free_name(folder, name);
    });
    std::future<std::string> free_name = search.get_future();
    std::thread(std::move(search)).detach();
    if (free_name.wait_for(std::chrono::seconds(10)) != std::future_status::ready) return std::nullopt;
    try {
        return free_name.get();
    } catch (const InternalError&) {
        return std::nullopt;
    }
}

std::string usual_ending(const fs::path& name)
{
    const std::string ending = ascii_lower(name.extension().string());
    return ending == ".jpeg" ? ".jpg" : ending;
}

Target choose_target(NativeState& native, const std::string& name)
{
    const Json settings = native.storage_settings.copy();
    const Json& folder = get_json_member(settings, "exportRoot");
    if (!folder.is_string()) throw InternalError("导出目录无效");
    const fs::path export_root = folder.get<std::string>();
    const auto free_name = look_for_free_name(export_root, name);
    if (free_name && get_json_member(settings, "askExportLocation") == false)
        return {.path = export_root / name};
    const auto chosen
        = free_name ? native.shell.choose_file(export_root, *free_name) : native.shell.choose_file({}, name);
    if (!chosen) throw Canceled();
    fs::path path = *chosen;
    const std::string ending = usual_ending(name);
    // A PNG called JPEG is refused wherever it is sent.
    const bool is_named = ending.empty() || usual_ending(path) == ending;
    if (!is_named) path += ending;
    // Nobody agreed to replace a file of the longer name, nor one that arrives while this one is on its way.
    return {.path = path, .replaces = is_named && identify_file(path), .is_elsewhere = !free_name};
}

/// A file that appears in its place when it is whole, and not at all when it never is.
class ExportedFile {
public:
    explicit ExportedFile(Target target, mode_t rights = 0666)
        : target_(std::move(target))
        , temporary_(target_.path.parent_path() / (".download." + new_uuid() + ".tmp"))
        , file_(::open(temporary_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, rights))
    {
    }
    ~ExportedFile()
    {
        if (!temporary_.empty()) ::unlink(temporary_.c_str());
    }
    ExportedFile(const ExportedFile&) = delete;

    void write(std::string_view bytes) { write_all(file_, bytes); }

    /// Returns the answer to the page.
    Json finish()
    {
        if (::fsync(file_) != 0) throw_last_error();
        if (target_.replaces) {
            if (::rename(temporary_.c_str(), target_.path.c_str()) != 0) throw_last_error();
        } else {
            move_to_free_name();
        }
        temporary_.clear();
        Json answer{{"saved", true}};
        if (target_.is_elsewhere) answer["isElsewhere"] = true;
        return answer;
    }

private:
    /// Two exports of one name may end at the same time, so the system says whether a name is free.
    void move_to_free_name()
    {
        const auto [stem, extension] = split_extension(target_.path.filename());
        fs::path path = target_.path;
        for (int number = 1; !move_without_replacing(path); ++number) {
            path.replace_filename(stem + " (" + std::to_string(number) + ")" + extension);
        }
    }

    bool move_without_replacing(const fs::path& path) const
    {
        if (::renameat2(AT_FDCWD, temporary_.c_str(), AT_FDCWD, path.c_str(), RENAME_NOREPLACE) == 0)
            return true;
        if (errno == EEXIST) return false;
        if (errno != EINVAL) throw_last_error();
        // The file system does not know the flag.
        if (identify_file(path)) return false;
        if (::rename(temporary_.c_str(), path.c_str()) != 0) throw_last_error();
        return true;
    }

    Target target_;
    fs::path temporary_; // empty once the file is in its place
    Descriptor file_;
};

/// Gives the decoded bytes piece by piece. False when the text is not strict Base64.
bool decode(std::string_view base64, const std::function<void(std::string_view bytes)>& take)
{
    constexpr std::size_t piece_size = 4 << 20;
    for (std::size_t at = 0; at < base64.size(); at += piece_size) {
        const std::string_view piece = base64.substr(at, piece_size);
        const auto bytes = base64_decode(piece);
        const bool is_last = at + piece.size() == base64.size();
        // Padding may stand at the very end only.
        if (!bytes || (!is_last && bytes->size() != piece_size / 4 * 3)) return false;
        take(*bytes);
    }
    return true;
}

Json export_content(NativeState& native, const Json& request, std::string_view base64,
    const std::optional<std::string>& name, std::uint64_t max_bytes)
{
    if (!request["base64"].is_string()) throw InternalError("导出文件内容无效");
    if (base64.size() > (max_bytes + 2) / 3 * 4) throw InternalError("导出文件不能超过 256 MiB");
    std::uint64_t size = 0;
    if (!decode(base64, [&](std::string_view bytes) { size += bytes.size(); })) {
        throw InternalError("导出文件内容无效");
    }
    if (size == 0 || size > max_bytes) throw InternalError("导出文件为空或超过 256 MiB");

    std::string type = get_json_str(request, "mimeType");
    if (type.empty()) type = "application/octet-stream";
    // Exported settings hold the keys of the user's services.
    const mode_t rights = type.starts_with("application/json") ? 0600 : 0666;
    ExportedFile file(
        choose_target(native, sanitize_export_file_name(name, {{"content-type", type}})), rights);
    decode(base64, [&](std::string_view bytes) { file.write(bytes); });
    return file.finish();
}

/// What the server's refusal says. The page offers the download of the media tools by that prefix.
InternalError refusal(const std::string& body)
{
    Json answer;
    try {
        answer = parse_json(body);
    } catch (const InternalError&) {
        // No text of the server's own, then.
    }
    const Json& text = get_json_member(answer, "error");
    const std::string message = text.is_string() ? text.get<std::string>() : "素材导出失败";
    const bool lacks_tools = get_json_str(answer, "code") == error_code::media_tools_required;
    return InternalError((lacks_tools ? "MEDIA_TOOLS_REQUIRED: " : "") + message);
}

Json export_address(NativeState& native, const Json& request, const std::optional<std::string>& name)
{
    const Json& address = get_json_member(request, "url");
    if (!address.is_string()) throw InternalError("导出地址无效");
    const auto url = parse_http_url(address.get_ref<const std::string&>());
    if (!url || url->origin() != native.app.origin || !url->path.starts_with("/api/")) {
        throw InternalError("仅能导出本机画布素材");
    }

    std::optional<ExportedFile> file;
    std::string refused;
    // The place is chosen while the answer waits: its name and type are known only from its head.
    const http::Answer answer = http::send({
        .url = url->text(),
        .headers = {{"x-canvas-desktop-token", native.app.session_token}},
        .timeout = patience,
        .follow_redirects = false,
        .on_data =
            [&](std::string_view piece) {
                if (file)
                    file->write(piece);
                else if (refused.size() < 64 << 10)
                    refused += piece;
                return true;
            },
        .on_head =
            [&](int status, const http::Headers& headers) {
                if (status / 100 == 2)
                    file.emplace(choose_target(native, sanitize_export_file_name(name, headers)));
            },
    });
    if (!file) throw refusal(refused);
    return file->finish();
}

}

Json export_file(NativeState& native, const Json& request, const SharedText& content, std::uint64_t max_bytes)
{
    const ActiveRequest counted(native.app);
    const Json& filename = get_json_member(request, "filename");
    const auto name = filename.is_string() ? std::optional(filename.get<std::string>()) : std::nullopt;
    try {
        if (request.is_object() && request.contains("base64")) {
            return export_content(native, request, content.text, name, max_bytes);
        }
        return export_address(native, request, name);
    } catch (const Canceled&) {
        return {{"canceled", true}};
    }
}
