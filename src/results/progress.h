#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "store/state.h"

/// How far the running downloads are, by the keys of their journals. Kept in memory only.

/// Reports on one download, which is shown from the first report until this is gone.
class DownloadProgressReporter {
public:
    DownloadProgressReporter(const AppState& state, std::string journal_key);
    ~DownloadProgressReporter();
    DownloadProgressReporter(const DownloadProgressReporter&) = delete;
    DownloadProgressReporter& operator=(const DownloadProgressReporter&) = delete;

    /// The total is missing when the server does not declare it.
    void report_download(std::uint64_t received, std::optional<std::uint64_t> total);
    /// All bytes are there; they are now checked and stored.
    void report_saving();

private:
    const AppState& state_;
    std::string key_;
    std::chrono::steady_clock::time_point sample_time_ = std::chrono::steady_clock::now();
    std::uint64_t sample_bytes_ = 0;
};

/// {"phase": "downloading" | "saving", "receivedBytes", "totalBytes" (or null), "bytesPerSecond",
/// "updatedAt"}; nothing while no download runs for that journal.
std::optional<Json> find_download_progress(const AppState& state, const std::string& journal_key);
