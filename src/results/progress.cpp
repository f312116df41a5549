#include "results/progress.h"

#include <mutex>
#include <unordered_map>

namespace {

using namespace std::chrono;

struct Progress {
    bool saving = false;
    std::uint64_t received = 0;
    std::optional<std::uint64_t> total;
    std::uint64_t bytes_per_second = 0;
    system_clock::time_point updated_at;
};

struct ProgressMap {
    std::mutex mutex;
    std::unordered_map<std::string, Progress> entries;
};

/// A rate is measured over at least this time.
constexpr auto sample_window = milliseconds(250);
/// A download that has not reported for so long has stopped moving.
constexpr auto stalled_after = milliseconds(2001);

}

DownloadProgressReporter::DownloadProgressReporter(const AppState& state, std::string journal_key)
    : state_(state)
    , key_(std::move(journal_key))
{
    report_download(0, std::nullopt);
}

DownloadProgressReporter::~DownloadProgressReporter()
{
    auto& map = state_.shared<ProgressMap>();
    const std::lock_guard lock(map.mutex);
    map.entries.erase(key_);
}

void DownloadProgressReporter::report_download(std::uint64_t received, std::optional<std::uint64_t> total)
{
    const auto now = steady_clock::now();
    const auto elapsed = now - sample_time_;
    auto& map = state_.shared<ProgressMap>();
    const std::lock_guard lock(map.mutex);
    Progress& entry = map.entries[key_];
    if (elapsed >= sample_window) {
        const std::uint64_t fresh = received - std::min(received, sample_bytes_);
        entry.bytes_per_second = static_cast<std::uint64_t>(fresh / duration<double>(elapsed).count());
        sample_time_ = now;
        sample_bytes_ = received;
    }
    entry.received = received;
    entry.total = total;
    entry.updated_at = system_clock::now();
}

void DownloadProgressReporter::report_saving()
{
    auto& map = state_.shared<ProgressMap>();
    const std::lock_guard lock(map.mutex);
    const auto entry = map.entries.find(key_);
    if (entry == map.entries.end()) return;
    entry->second.saving = true;
    entry->second.bytes_per_second = 0;
}

std::optional<Json> find_download_progress(const AppState& state, const std::string& journal_key)
{
    auto& map = state.shared<ProgressMap>();
    Progress entry;
    {
        const std::lock_guard lock(map.mutex);
        const auto found = map.entries.find(journal_key);
        if (found == map.entries.end()) return std::nullopt;
        entry = found->second;
    }
    const bool stalled = system_clock::now() - entry.updated_at >= stalled_after;
    return Json{{"phase", entry.saving ? "saving" : "downloading"}, {"receivedBytes", entry.received},
        {"totalBytes", entry.total ? Json(*entry.total) : Json(nullptr)},
        {"bytesPerSecond", stalled ? 0 : entry.bytes_per_second},
        {"updatedAt", duration_cast<milliseconds>(entry.updated_at.time_since_epoch()).count()}};
}
