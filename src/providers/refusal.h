#pragma once

#include <optional>
#include <string>

#include "base/error.h"
#include "base/json.h"

/// What services say when they make nothing, each in a form of its own. Relays pass most of it on.

/// Thrown for an order whose words or pictures were refused for what they say or show: the next one of the
/// same kind would meet the same answer.
class ContentRefusal : public ApiError {
    using ApiError::ApiError;
};

/// Thrown when a connection can't take the order, whatever it holds: it can't be reached, has no money, no
/// right key or nobody to ask. Nothing was paid, and another connection may take it.
class Unavailable : public ApiError {
public:
    explicit Unavailable(std::string message, int answered = 0)
        : ApiError(400, std::move(message), error_code::upstream_rejected)
        , answered(answered)
    {
    }

    int answered; // the status of the service's answer; 0 without one
};

/// Thrown for an order to a path that the relay does not have, such as that of a model's maker. Nobody was
/// asked, and the relay may sell the same model in another form.
class MissingPath : public Unavailable {
    using Unavailable::Unavailable;
};

/// Thrown for an order that is larger than the service takes.
class TooLarge : public ApiError {
    using ApiError::ApiError;
};

/// Whether a refusal says that the work is too long or too large for the model or the relay: it may take a
/// part of it. Then nothing was paid.
bool is_too_long(const ApiError& refusal);

/// Thrown for a failure of which nobody knows whether the work was done before. Its text is what the service
/// said.
class UnclearFailure : public ApiError {
    using ApiError::ApiError;
};

/// Runs an order that leaves no task behind. When its answer gets lost, nobody can ask for it any more: the
/// user hears `lost` in the place of an advice to go on with the task. What the service itself said stays.
template <class Work>
decltype(auto) order_without_task(const char* lost, Work&& work)
{
    try {
        return work();
    } catch (const UnclearFailure&) {
        throw;
    } catch (const ApiError& error) {
        if (error.code() != error_code::upstream_uncertain) throw;
        throw ApiError(error.status(), lost, error.code());
    }
}

/// The service's own words; null when it has none.
const std::string* find_failure_text(const Json& reply);

/// Whether the reply, or an event of a stream, has an error that says something: some relays send an empty
/// one with every answer.
bool has_upstream_error(const Json& reply);

/// Why Google gives no picture, though its answer has arrived; nothing for every other answer.
std::optional<std::string> explain_held_back(const Json& reply);

/// Whether an answer with that status, which is no success, certainly means that nothing is charged.
bool is_free_failure(int status, const Json& reply);

/// Whether MiniMax reports a timeout or a fault of its own inside an answer with status 200: unlike its other
/// codes, these don't say that nothing was made.
bool is_unclear_failure(const Json& reply);

/// Whether MiniMax refuses, inside an answer with status 200, whatever is asked with this key: it is a wrong
/// one, has no money, or has asked too often.
bool is_account_refused(const Json& reply);

/// Whether an answer says that the service lacks the path, or sells nothing of the model there.
bool is_missing_path(int status, const Json& reply);

/// Whether such a failure lies with the connection, as an Unavailable does, and not with the order.
bool is_failure_of_connection(int status, const Json& reply);

/// Whether an answer refuses the words or pictures of an order, as a ContentRefusal does.
bool is_content_refusal(const Json& reply);
