#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/error.h"
#include "base/json.h"
#include "store/state.h"

/// The record of one speech or transcription job of a canvas. It is written before the service is called, so
/// that nothing is ordered twice, and keeps the answer for whoever asks again. Everything takes the data lock
/// and throws InternalError.
class SpeechJobRecord {
public:
    SpeechJobRecord(AppState& state, const Json& canvas, std::string_view request_id);

    /// Where it lies.
    const std::filesystem::path& path() const { return path_; }

    /// The answer of a job that is done; nothing when there is no such job yet. Throws 409 for a job that has
    /// no answer: without a code while a request prepares or places it, with `upstream_rejected` when it was
    /// refused, else with `upstream_uncertain`, as nobody can tell what became of it.
    std::optional<Json> find_result() const;

    /// `asset_id` is what the sound is going to be called, or empty. If there is such an asset later, the job
    /// is done, whatever became of the program. Throws 409 when another request has begun the job meanwhile,
    /// 404 when the canvas is gone.
    void begin(const std::string& asset_id) const;

    /// The service has refused the work, or said nothing that can be used. Kept in memory where the disk does
    /// not take it.
    void fail(const ApiError& error) const;

    /// The answer of a part of a job. Kept in memory likewise.
    void keep(const Json& result) const;

    void complete(const Json& result) const;

    /// Removes the file. Takes no lock.
    void forget() const;

private:
    bool is_there() const;
    Json with_owner(Json record) const;

    AppState& state_;
    std::string canvas_id_;
    std::string key_;
    Json owner_id_;
    std::filesystem::path path_;
};
