#pragma once

#include <exception>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

/// What a library or the operating system says of a failure, in English: for the log, never for the user.
struct LogText {
    std::string text;
};

/// A failure below the request handlers: a message, the texts of its causes and,
/// when the operating system refused something, the kind of that refusal.
class InternalError : public std::exception {
public:
    explicit InternalError(std::string message, LogText log = {})
        : texts_{std::move(message)}
        , log_(std::move(log.text))
    {
    }

    /// Puts `message` in front of what went wrong before. The kind is kept.
    InternalError(std::string message, const std::exception& cause);

    /// A refusal of the operating system, told in Chinese.
    explicit InternalError(std::error_code code);

    const char* what() const noexcept override { return texts_.front().c_str(); }
    const std::string& message() const noexcept { return texts_.front(); }
    std::error_code code() const noexcept { return code_; }

    /// The message and every cause, joined by ": ".
    std::string full_text() const;
    /// What only the log tells; often empty.
    const std::string& log_text() const noexcept { return log_; }

private:
    std::vector<std::string> texts_;
    std::string log_;
    std::error_code code_;
};

/// A failure that a request answers with a status of its own and {"error": message}; with "code" where the
/// page reacts to the kind of failure.
class ApiError : public InternalError {
public:
    ApiError(int status, std::string message, std::string_view code = {})
        : InternalError(std::move(message))
        , status_(status)
        , code_(code)
    {
    }

    int status() const noexcept { return status_; }

    /// One of `error_code`, or empty.
    std::string_view code() const noexcept { return code_; }

private:
    int status_;
    std::string_view code_;
};

namespace error_code {
inline constexpr std::string_view upstream_rejected = "UPSTREAM_REJECTED";
inline constexpr std::string_view upstream_uncertain = "UPSTREAM_UNCERTAIN";
inline constexpr std::string_view media_tools_required = "MEDIA_TOOLS_REQUIRED";
}

/// True when the operating system said that a file or folder does not exist.
bool is_not_found_error(const std::exception& error);

/// Why something failed, for the user: what full_text() gives for errors of this program.
std::string describe_error(const std::exception& error);
/// The same for standard error, with the words of the library or the system behind it.
std::string describe_for_log(const std::exception& error);

ApiError bad_request_error(std::string message);
ApiError make_not_found_error(std::string message);

/// Status 500 with a fixed message, or that the disk is full; the error itself goes to standard error only.
ApiError make_local_data_error(const std::exception& error);

/// Status 400 with the whole text of the error. What only the log tells goes to standard error.
ApiError shown_error(const std::exception& error);

/// Runs `work`; its InternalErrors come out as shown_error makes them, answers as they are.
template <class Work>
decltype(auto) with_shown_errors(Work&& work)
{
    try {
        return work();
    } catch (const ApiError&) {
        throw;
    } catch (const InternalError& error) {
        throw shown_error(error);
    }
}
