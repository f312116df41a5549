#include "server/later.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "base/error.h"
#include "base/ids.h"
#include "server/guard.h"

namespace {

using Clock = std::chrono::steady_clock;

/// More of a body than that is left to its handler.
constexpr std::size_t max_kept = 1 << 20;

/// For those who only want to know that all has arrived. A body comes in pieces, and none of them may take
/// longer.
constexpr std::chrono::milliseconds shortest_patience{100};

/// A request that is answered apart from its connection.
class LongCall {
public:
    explicit LongCall(std::chrono::milliseconds forgotten_after)
        : forgotten_after_(forgotten_after)
    {
    }

    void finish(http::Response answer)
    {
        const std::lock_guard lock(mutex_);
        answer_ = std::move(answer);
        active_.reset();
        changed_.notify_all();
    }

    /// The answer, if it comes in time.
    std::optional<http::Response> wait_until(Clock::time_point time)
    {
        std::unique_lock lock(mutex_);
        changed_.wait_until(lock, time, [&] { return answer_.has_value(); });
        return answer_;
    }

    /// From now on it counts by itself. Does nothing once it has ended.
    void count(AppState& state)
    {
        const std::lock_guard lock(mutex_);
        if (!answer_) active_.emplace(state);
    }

    std::optional<http::Response> ask()
    {
        const std::lock_guard lock(mutex_);
        last_asked_ = Clock::now();
        return answer_;
    }

    void forget()
    {
        const std::lock_guard lock(mutex_);
        is_given_up_ = true;
    }

    bool is_forgotten() const
    {
        const std::lock_guard lock(mutex_);
        return is_given_up_ || Clock::now() - last_asked_ > forgotten_after_;
    }

private:
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::optional<http::Response> answer_;
    std::optional<ActiveRequest> active_;
    const std::chrono::milliseconds forgotten_after_;
    Clock::time_point last_asked_ = Clock::now();
    bool is_given_up_ = false;
};

/// The body of a request whose connection may be taken away as soon as all of it has arrived.
class DetachableBody : public http::BodySource {
public:
    DetachableBody(std::shared_ptr<http::BodySource> connection, std::weak_ptr<LongCall> call)
        : length_(connection->length())
        , connection_(std::move(connection))
        , call_(std::move(call))
    {
    }

    std::size_t read(char* target, std::size_t size) override
    {
        const std::lock_guard lock(mutex_);
        last_read_ = Clock::now();
        if (const std::size_t count = kept_.copy(target, size, position_)) {
            position_ += count;
            return count;
        }
        if (refusal_) throw *refusal_;
        return connection_ ? connection_->read(target, size) : 0;
    }

    std::optional<std::uint64_t> length() const override { return length_; }

    bool client_gone() const override
    {
        const std::lock_guard lock(mutex_);
        if (connection_) return connection_->client_gone();
        const auto call = call_.lock();
        return !call || call->is_forgotten();
    }

    Clock::time_point last_read() const
    {
        const std::lock_guard lock(mutex_);
        return last_read_;
    }

    /// Keeps what the handler has not read yet. False when that is too much: then the connection stays.
    bool detach()
    {
        const std::lock_guard lock(mutex_);
        last_read_ = Clock::now();
        char piece[16 * 1024];
        try {
            for (std::size_t count = 1; count > 0; kept_.append(piece, count)) {
                if (kept_.size() > max_kept) return false;
                count = connection_->read(piece, sizeof piece);
            }
        } catch (const http::Refusal& refusal) {
            refusal_ = refusal;
        }
        connection_.reset();
        return true;
    }

private:
    const std::optional<std::uint64_t> length_;
    mutable std::mutex mutex_;
    std::shared_ptr<http::BodySource> connection_;
    std::weak_ptr<LongCall> call_;
    std::string kept_;
    std::size_t position_ = 0;
    std::optional<http::Refusal> refusal_; // the body broke off after what is kept
    Clock::time_point last_read_ = Clock::now();
};

/// Calls whose answer is asked for later, by their ids.
class LaterAnswers {
public:
    void add(const std::string& id, std::shared_ptr<LongCall> call)
    {
        const std::lock_guard lock(mutex_);
        drop_forgotten();
        calls_.emplace(id, std::move(call));
    }

    std::shared_ptr<LongCall> find(const std::string& id)
    {
        const std::lock_guard lock(mutex_);
        drop_forgotten();
        const auto found = calls_.find(id);
        return found == calls_.end() ? nullptr : found->second;
    }

private:
    void drop_forgotten()
    {
        std::erase_if(calls_, [](const auto& entry) { return entry.second->is_forgotten(); });
    }

    std::mutex mutex_;
    std::unordered_map<std::string, std::shared_ptr<LongCall>> calls_;
};

http::Response not_yet(const std::string& id)
{
    http::Response response = http::json(202, Json::object());
    response.headers.set("location", "/api/desktop/answers/" + id);
    response.headers.set("preference-applied", "respond-async");
    return response;
}

/// Whoever asks for it later must get an answer, whatever has happened.
http::Response answer_surely(const AnswerRequest& answer, http::Request& request)
{
    try {
        return answer(request);
    } catch (const std::exception& error) {
        return http::error(make_local_data_error(error));
    } catch (...) {
        return http::error(make_local_data_error(InternalError("处理请求时发生未知错误")));
    }
}

http::Response keep_for_later(AppState& state, std::shared_ptr<LongCall> call)
{
    call->count(state);
    call->ask();
    const std::string id = new_uuid();
    state.shared<LaterAnswers>().add(id, std::move(call));
    return not_yet(id);
}

}

http::Response answer_in_time(AppState& state, http::Request& request, const AnswerRequest& answer,
    std::chrono::milliseconds patience, std::chrono::milliseconds forgotten_after)
{
    const std::string_view preference = request.headers().get("prefer").value_or("");
    if (preference.find("respond-async") == std::string_view::npos) return answer(request);
    if (preference.find("wait=0") != std::string_view::npos) patience = std::min(patience, shortest_patience);

    const auto call = std::make_shared<LongCall>(forgotten_after);
    const auto body = std::make_shared<DetachableBody>(request.source(), call);
    const auto apart
        = std::make_shared<http::Request>(request.method(), request.target(), request.headers(), body);
    const bool started = state.background.start(
        [call, apart, &answer](std::stop_token) { call->finish(answer_surely(answer, *apart)); });
    if (!started) return answer(request);

    for (;;) {
        const auto time = body->last_read() + patience;
        if (auto response = call->wait_until(time)) return std::move(*response);
        if (body->last_read() + patience <= Clock::now() && body->detach()) break;
    }
    return keep_for_later(state, call);
}

http::Response get_later_answer(AppState& state, const http::Request& request)
{
    const std::string& id = request.path("id");
    const std::shared_ptr<LongCall> call = state.shared<LaterAnswers>().find(id);
    if (!call) throw ApiError(404, "此请求的结果已不在，请核对原任务");
    auto response = call->ask();
    return response ? std::move(*response) : not_yet(id);
}

http::Response forget_later_answer(AppState& state, const http::Request& request)
{
    if (const auto call = state.shared<LaterAnswers>().find(request.path("id"))) call->forget();
    return http::json(200, Json::object());
}
