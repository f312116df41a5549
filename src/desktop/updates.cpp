/*
 * Keeps the update state that the page sees in step with finding, fetching and starting a new
 * version. A check asks the feeds in turn and stores the release it found; a download fetches that
 * release, verifies it and writes it to disk; an installation verifies the file again and starts
 * it. The phase goes from "checking" to "idle" or "available", then to "downloading" and
 * "downloaded", with "error" after a failure. One task lock admits a single check or download,
 * while two other mutexes, held briefly, guard the found release and the state.
 */
#include "desktop/updates.h"

#include <csignal>

#include <spawn.h>
#include <sys/stat.h>

#include <Poco/Net/HTTPResponse.h>

#include "base/error.h"
#include "base/number.h"
#include "base/text.h"
#include "base/time.h"
#include "base/url.h"
#include "desktop/signature.h"
#include "http/client.h"
#include "store/files.h"

namespace {

namespace fs = std::filesystem;

constexpr std::chrono::seconds check_patience{30};
constexpr std::chrono::hours download_patience{6};
constexpr std::uint64_t max_manifest_bytes = 1 << 20;
// 1 GiB. It bounds memory too, because the whole package is collected in one string before it is
// verified.
constexpr std::uint64_t max_package_bytes = 1 << 30;

/// The state with its notes goes to the page each time, so not every received piece is worth an event.
constexpr std::uint64_t bytes_between_events = 512 << 10;

struct Release {
    std::string version, url, signature;
};

// Two locks, because a task may last for hours: `task` is held throughout, `mutex` only while
// `release` is copied in or out.
struct UpdateWork {
    std::mutex task; // a check or a download runs; tried, never waited for
    std::mutex mutex;
    std::optional<Release> release; // what the last successful check found
};

UpdateWork& work_of(NativeState& native)
{
    return native.app.shared<UpdateWork>();
}

// Returns a copy, so the caller keeps one consistent release without holding the lock, even if a
// later check stores another.
std::optional<Release> found_release(NativeState& native)
{
    UpdateWork& work = work_of(native);
    const std::lock_guard lock(work.mutex);
    return work.release;
}

fs::path package_path(const NativeState& native)
{
    return native.app.app_dir / "updates" / "installer";
}

// Merges the patch into the state, so members it doesn't name keep their values. It takes
// `update_mutex` itself, so a caller must not hold that already.
void publish_update_state(NativeState& native, const Json& patch)
{
    // Sent under the lock: events arrive in the order of the changes.
    const std::lock_guard lock(native.update_mutex);
    native.update_state.update(patch);
    native.shell.send_event("desktop-update", json_value_to_string(native.update_state));
}

/// Held while a check or a download runs. Empty when another one does, or when a package is ready: that
/// stays.
std::unique_lock<std::mutex> begin_task(NativeState& native)
{
    // The phase is read only once the lock is held, so no download can finish between the two
    // steps and then be started over.
    std::unique_lock task(work_of(native).task, std::try_to_lock);
    if (task && read_update_state(native)["phase"] == "downloaded") task.unlock();
    return task;
}

/// A failure shows in the state as well.
void run_task(NativeState& native, const std::function<void()>& task)
{
    try {
        task();
    } catch (const std::exception& error) {
        // The exception goes on to the caller after this. The phase "error" doesn't block a retry,
        // since begin_task turns away only "downloaded".
        publish_update_state(native, {{"phase", "error"}, {"error", describe_error(error)}});
        throw;
    }
}

/// The version that one feed offers for this machine; nothing when it is not newer than the running one.
std::optional<Release> ask_feed(const std::string& feed)
{
    if (!feed.starts_with("https://")) throw InternalError("更新地址必须使用 HTTPS");
    const http::Answer answer
        = http::send({.url = feed, .timeout = check_patience, .max_bytes = max_manifest_bytes});
    if (answer.status != 200) throw InternalError("更新服务返回状态 " + std::to_string(answer.status));
    const Json manifest = parse_json(answer.body);
    const std::string& version = require_str_field(manifest, "version");
    // An equal or older version is a valid answer, not a failure, so ask_feeds stops here and
    // tries no further feed. The platform entry is looked up only for a newer version.
    if (compare_versions(version, application::version) <= 0) return std::nullopt;
    const Json& package = get_json_member(get_json_member(manifest, "platforms"), application::platform);
    return Release{version, get_json_str(package, "url"), get_json_str(package, "signature")};
}

/// What the first feed says that answers.
std::optional<Release> ask_feeds(const std::vector<std::string>& feeds)
{
    // Keeps the latest failure only, to be thrown when no feed answers. With two feeds, if the
    // first fails and the second offers nothing newer, the result is empty and the first error is
    // dropped. The default text below is for an empty list.
    std::optional<InternalError> failure;
    for (const std::string& feed : feeds) {
        try {
            return ask_feed(feed);
        } catch (const InternalError& error) {
            failure = error;
        }
    }
    throw failure.value_or(InternalError("没有可用的更新地址"));
}

void check(NativeState& native)
{
    publish_update_state(native, {{"phase", "checking"}, {"error", ""}});
    const std::optional<Release> release = ask_feeds(native.update_source.feeds);
    if (!release) return publish_update_state(native, {{"phase", "idle"}, {"targetVersion", nullptr}});
    // Checked before the release is stored, so found_release can't return one with another scheme
    // or a blank signature.
    if (!release->url.starts_with("https://") || trim(release->signature).empty()) {
        throw InternalError("更新包必须使用 HTTPS 并提供有效签名");
    }
    {
        UpdateWork& work = work_of(native);
        const std::lock_guard lock(work.mutex);
        work.release = release;
    }
    // Published after the release is stored, so whoever reacts to "available" by downloading finds
    // it there.
    publish_update_state(
        native, {{"phase", "available"}, {"targetVersion", release->version}, {"percent", 0}});
}

// Collects the package in memory and reports progress on the way. The status from `on_head`
// decides whether the pieces given to `on_data` are kept, so the head has to come first; until
// then `status` is 0 and pieces are dropped.
std::string fetch_package(NativeState& native, const std::string& url)
{
    std::string package;
    std::uint64_t total = 0, told = 0;
    const auto tell = [&] {
        // 50 of 200 bytes give 25, and 200 of 200 give 99.9: the full 100 is left to download(),
        // after the package is verified and written. An unknown total gives 0 and avoids a
        // division by zero.
        const double percent = total ? std::min(99.9, 100.0 * package.size() / total) : 0;
        publish_update_state(
            native, {{"transferred", package.size()}, {"total", total}, {"percent", percent}});
        told = package.size();
    };
    int status = 0;
    http::send({
        .url = url,
        .headers = {{"accept", "application/octet-stream"}},
        .timeout = download_patience,
        .max_bytes = max_package_bytes,
        .on_data =
            [&](std::string_view piece) {
                // The body of an error answer is not collected; the status is judged after the
                // transfer.
                if (status / 100 != 2) return true;
                package += piece;
                if (package.size() - told >= bytes_between_events) tell();
                return true;
            },
        .on_head =
            [&](int code, const http::Headers& headers) {
                status = code;
                // A missing or unreadable length becomes 0, which means unknown. The reservation
                // is capped, so a huge announced length can't claim more than the package limit.
                total = parse_u64(headers.get("content-length").value_or("")).value_or(0);
                package.reserve(std::min(total, max_package_bytes));
            },
    });
    if (status / 100 != 2) {
        using Poco::Net::HTTPResponse;
        throw InternalError("Download request failed with status: " + std::to_string(status) + " "
            + HTTPResponse::getReasonForStatus(static_cast<HTTPResponse::HTTPStatus>(status)));
    }
    // Reports the last pieces, which may have stayed below the 512 KiB step.
    tell();
    return package;
}

// The order matters: the file is written only after the signature is verified, and "downloaded" is
// published only after the file is there. If a step throws, run_task shows the error instead.
void download(NativeState& native, const Release& release)
{
    publish_update_state(
        native, {{"phase", "downloading"}, {"error", ""}, {"transferred", 0}, {"percent", 0}});
    const std::string package = fetch_package(native, release.url);
    verify_package(package, release.signature, native.update_source.public_key, release.version);
    write_file_atomically(package_path(native), package);
    publish_update_state(
        native, {{"phase", "downloaded"}, {"percent", 100}, {"targetVersion", release.version}});
}

/// Sets members of updates.json; the others stay.
void merge_update_settings(NativeState& native, const Json& patch)
{
    // Held from reading to writing, so that no other holder of the data lock changes the file in
    // between and loses its change.
    const DataLock lock(native.app);
    const fs::path path = native.app.app_dir / "updates.json";
    Json settings = read_json_if_there(path).value_or(Json::object());
    // Thrown before the write, so a file that holds something other than an object stays as it is.
    if (!settings.is_object()) throw InternalError("更新设置格式无效，原文件已保留");
    settings.update(patch);
    write_json_file(path, settings);
}

/// Starts a program that outlives this one.
void start_apart(const fs::path& program, const std::vector<std::string>& arguments)
{
    // The argument list starts with the program's own path and ends with a null pointer. It only
    // points into the strings, so these must stay unchanged until the spawn call returns.
    std::vector<char*> values{const_cast<char*>(program.c_str())};
    for (const std::string& argument : arguments) values.push_back(const_cast<char*>(argument.c_str()));
    values.push_back(nullptr);

    // Signals as a fresh program expects them, whatever this thread blocks or ignores.
    posix_spawnattr_t attributes;
    ::posix_spawnattr_init(&attributes);
    ::posix_spawnattr_setflags(
        &attributes, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    // One set serves twice: empty, it is the mask and blocks nothing; with SIGPIPE added, it names
    // the signal to reset to its default. The first call has copied it by then.
    sigset_t signals;
    ::sigemptyset(&signals);
    ::posix_spawnattr_setsigmask(&attributes, &signals);
    ::sigaddset(&signals, SIGPIPE);
    ::posix_spawnattr_setsigdefault(&attributes, &signals);
    pid_t id = 0;
    // posix_spawn returns its error number instead of setting errno. It takes the path as given
    // and doesn't search PATH.
    const int failure = ::posix_spawn(&id, program.c_str(), nullptr, &attributes, values.data(), environ);
    ::posix_spawnattr_destroy(&attributes);
    if (failure) throw InternalError(std::error_code(failure, std::generic_category()));
}

}

Json read_update_state(NativeState& native)
{
    const std::lock_guard lock(native.update_mutex);
    return native.update_state;
}

Json check_for_updates(NativeState& native)
{
    // Refused before any task starts, so the state doesn't turn to "error".
    if (!get_json_flag(read_update_state(native), "enabled")) {
        throw InternalError("当前候选版尚未配置更新签名公钥，请使用正式签名版本检查更新");
    }
    // The lock lives only as long as this `if` statement. It must be free again before
    // download_update below, which tries to take it anew.
    if (const auto task = begin_task(native)) run_task(native, [&] { check(native); });
    const Json state = read_update_state(native);
    const bool goes_on = get_json_flag(state, "autoDownload") && state["phase"] == "available";
    return goes_on ? download_update(native) : state;
}

Json download_update(NativeState& native)
{
    if (const auto task = begin_task(native)) {
        const std::optional<Release> release = found_release(native);
        // Thrown outside run_task: asking for a download before a check is reported to the caller
        // but leaves the phase alone.
        if (!release) throw InternalError("请先检查更新");
        run_task(native, [&] { download(native, *release); });
    }
    return read_update_state(native);
}

Json set_auto_download(NativeState& native, const Json& value)
{
    if (!value.is_boolean()) throw InternalError("无效的自动下载设置");
    // Saved before it is published, so a failed write leaves the shown setting unchanged.
    merge_update_settings(native, {{"autoDownload", value}});
    publish_update_state(native, {{"autoDownload", value}});
    const Json state = read_update_state(native);
    return value == true && state["phase"] == "available" ? download_update(native) : state;
}

Json acknowledge_update(NativeState& native)
{
    merge_update_settings(native, {{"lastSeenVersion", read_update_state(native)["version"]}});
    publish_update_state(native, {{"showWhatsNew", false}});
    return read_update_state(native);
}

void install_update(NativeState& native)
{
    if (read_update_state(native)["phase"] != "downloaded") throw InternalError("更新尚未下载完成");
    const std::optional<Release> release = found_release(native);
    if (!release) throw InternalError("更新信息不可用，请重新检查更新");
    const fs::path path = package_path(native);
    const std::string package = read_file(path);
    // Verified again because the file may have changed on disk since the download.
    verify_package(package, release->signature, native.update_source.public_key, release->version);
    // What is started are the bytes that were checked, not what lies there by now.
    write_file_atomically(path, package);
    if (::chmod(path.c_str(), 0700) != 0)
        throw InternalError(std::error_code(errno, std::generic_category()));
    // Only when the start succeeded is the instance released; if it throws, this program goes on
    // as the running one.
    start_apart(path, native.arguments);
    native.release_instance();
}

void spawn_startup_update_check(NativeState& native)
{
    native.app.background.start([&native](std::stop_token) { check_for_updates(native); });
}
