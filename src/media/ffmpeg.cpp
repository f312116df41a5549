#include "media/ffmpeg.h"

#include <algorithm>
#include <cerrno>
#include <csignal>

#include <fcntl.h>
#include <linux/close_range.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/descriptor.h"
#include "base/error.h"
#include "base/ids.h"
#include "base/text.h"
#include "records/media_types.h"
#include "store/data_folder.h"
#include "store/files.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr std::size_t max_shown_characters = 1000;
constexpr std::size_t max_kept_text = 64 * 1024;

struct Pipe {
    Descriptor reader;
    Descriptor writer;
};

Pipe open_pipe()
{
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) throw_last_error();
    return {Descriptor(ends[0]), Descriptor(ends[1])};
}

/// Turns the new process into the other program. Other threads may have held locks when it was split off,
/// so only system calls are safe here. A failure goes through `report`.
[[noreturn]] void become(char* const* arguments, pid_t parent, int output, int errors, int report)
{
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (::getppid() != parent) ::_exit(1);
    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    ::signal(SIGPIPE, SIG_DFL);
    ::dup2(output, STDOUT_FILENO);
    ::dup2(errors, STDERR_FILENO);
    ::close_range(STDERR_FILENO + 1, ~0u, CLOSE_RANGE_CLOEXEC);
    ::execv(arguments[0], arguments);
    const int failure = errno;
    [[maybe_unused]] const ssize_t written = ::write(report, &failure, sizeof failure);
    ::_exit(127);
}

/// A process that this one has started, killed at the end if it still runs then.
class Child {
public:
    explicit Child(pid_t id)
        : id_(id)
    {
        if (id < 0) throw_last_error();
    }
    ~Child()
    {
        if (id_ < 0) return;
        ::kill(id_, SIGKILL);
        wait();
    }
    Child(const Child&) = delete;
    Child& operator=(const Child&) = delete;

    /// True when it ended with the status 0.
    bool wait()
    {
        int status = -1;
        while (::waitpid(id_, &status, 0) < 0 && errno == EINTR) { }
        id_ = -1;
        return WIFEXITED(status) && WEXITSTATUS(status) == 0;
    }

private:
    pid_t id_;
};

/// Reads both pipes until they are closed and the process has ended. Returns the beginning of its errors.
std::string watch(int output, int errors, int process, const std::function<bool()>& cancelled,
    std::chrono::milliseconds limit)
{
    const auto end = Clock::now() + limit;
    std::string text;
    pollfd watched[] = {{output, POLLIN, 0}, {errors, POLLIN, 0}, {process, POLLIN, 0}};
    while (std::ranges::any_of(watched, [](const pollfd& one) { return one.fd >= 0; })) {
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now());
        if (left <= 0ms) throw InternalError("音视频处理超时");
        stop_if_cancelled(cancelled);
        const int ready = ::poll(watched, std::size(watched), int(std::min(left, 250ms).count()));
        if (ready < 0 && errno != EINTR) throw_last_error();
        if (ready <= 0) continue;

        for (pollfd& one : watched) {
            if (one.revents == 0) continue;
            char piece[16 * 1024];
            const ssize_t size = one.fd == process ? 0 : ::read(one.fd, piece, sizeof piece);
            if (size < 0) throw_last_error();
            if (one.fd == errors)
                text.append(piece, std::min(std::size_t(size), max_kept_text - text.size()));
            if (size == 0) one.fd = -1;
        }
    }
    return text;
}

struct Outcome {
    bool is_done;
    std::string text; // the beginning of what was printed as errors
};

Outcome run(const std::filesystem::path& executable, const std::vector<std::string>& arguments,
    const std::function<bool()>& cancelled, std::chrono::milliseconds limit)
{
    std::vector<char*> list{const_cast<char*>(executable.c_str())};
    for (const std::string& argument : arguments) list.push_back(const_cast<char*>(argument.c_str()));
    list.push_back(nullptr);

    Pipe output = open_pipe(), errors = open_pipe(), report = open_pipe();
    const pid_t parent = ::getpid();
    const pid_t id = ::fork();
    if (id == 0) become(list.data(), parent, output.writer, errors.writer, report.writer);
    Child child(id);
    for (Pipe* const pipe : {&output, &errors, &report}) pipe->writer.close();
    int failure = 0;
    if (::read(report.reader, &failure, sizeof failure) == sizeof failure) {
        throw InternalError(std::error_code(failure, std::generic_category()));
    }

    const Descriptor process(int(::syscall(SYS_pidfd_open, id, 0)));
    std::string text = watch(output.reader, errors.reader, process, cancelled, limit);
    return {child.wait(), make_valid_utf8(std::move(text))};
}

}

MediaWorkDir::MediaWorkDir(std::filesystem::path path)
    : path_(std::move(path))
{
    create_folders(path_);
}

MediaWorkDir::~MediaWorkDir()
{
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
}

std::filesystem::path MediaWorkDir::copy_source(const EditAssetFile& asset, const char* failure) const
{
    auto copy = path_ / "source";
    copy += asset.path.extension();
    std::error_code error;
    std::filesystem::copy_file(asset.path, copy, error);
    if (error) throw InternalError(failure, InternalError(error));
    return copy;
}

MediaWorkDir create_media_work_dir(const AppState& state)
{
    return MediaWorkDir(data_path(state, std::string(data_names::media_temp) + "/" + new_uuid()));
}

void clear_media_work(const AppState& state)
{
    std::error_code ignored;
    std::filesystem::remove_all(state.data_root / data_names::media_temp, ignored);
}

std::vector<std::string> ffmpeg_base_args()
{
    return {"-v", "error", "-nostdin", "-protocol_whitelist", "file,pipe"};
}

void stop_if_cancelled(const std::function<bool()>& cancelled)
{
    if (cancelled && cancelled()) throw ApiError(499, "请求已取消");
}

std::string describe_media(const std::filesystem::path& executable, const std::filesystem::path& file,
    const std::function<bool()>& cancelled)
{
    // Without an output it always ends as a failure.
    return run(executable, {"-hide_banner", "-nostdin", "-protocol_whitelist", "file,pipe", "-i", file},
        cancelled, 1min)
        .text;
}

void run_ffmpeg(const std::filesystem::path& executable, const std::vector<std::string>& arguments,
    const std::function<bool()>& cancelled, std::chrono::milliseconds limit)
{
    const Outcome outcome = run(executable, arguments, cancelled, limit);
    if (outcome.is_done) return;
    throw InternalError(
        "音视频处理失败：" + std::string(first_code_points(outcome.text, max_shown_characters)));
}
