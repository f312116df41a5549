#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <type_traits>
#include <unordered_map>
#include <vector>

/// Folders on network shares can hang: a call to one does not return for minutes, and nothing can end it. So
/// whoever works on one does it in steps, and gives up a step as soon as nothing moves in it any more.

/// The signs of life of a step.
class Progress {
public:
    using Clock = std::chrono::steady_clock;

    /// Throws InternalError once the step is given up: it goes no further when the share is back.
    void moved();

    Clock::time_point last_move() const { return last_move_; }
    void give_up() { is_given_up_ = true; }

private:
    std::atomic<Clock::time_point> last_move_ = Clock::now();
    std::atomic<bool> is_given_up_ = false;
};

/// Takes the steps on one folder, each on a thread of its own, which is left behind when the step is given
/// up. As long as it hangs, nobody else is sent after it. A step outlives whoever waits for it, so it owns
/// all that it uses.
class ShareWorker {
public:
    /// Returns what `step(progress)` does. Throws unreachable_library() when it is given up, and for its
    /// InternalErrors what describe_library_failure() makes of them. A step goes no further once
    /// `is_unwanted` says that nobody waits for it any more.
    template <class Step>
    auto run(Step step, const std::function<bool()>& is_unwanted = {})
    {
        using Result = std::invoke_result_t<Step&, const std::shared_ptr<Progress>&>;
        if constexpr (std::is_void_v<Result>) {
            wait_for(std::move(step), is_unwanted);
        } else {
            const auto result = std::make_shared<std::optional<Result>>();
            wait_for(
                [result, step = std::move(step)](const auto& progress) { result->emplace(step(progress)); },
                is_unwanted);
            return std::move(**result);
        }
    }

    /// For a step that nobody waits for.
    void begin(std::function<void(const std::shared_ptr<Progress>&)> step);

    /// How long nothing may move.
    std::atomic<std::chrono::milliseconds> patience{std::chrono::seconds(5)};

    /// Held by steps that change records, from the read to the write.
    std::mutex changes;

    /// Set by whoever looks at the library first after the start of the program, or after it was connected.
    std::atomic_flag was_looked_at;

private:
    void wait_for(
        std::function<void(const std::shared_ptr<Progress>&)> step, const std::function<bool()>& is_unwanted);
    void check_not_hanging();
    [[noreturn]] void give_up(const std::shared_ptr<Progress>& progress);

    std::mutex mutex_;
    std::vector<std::weak_ptr<Progress>> hanging_; // each lives as long as its step
};

/// The workers of all folders that were asked for. Kept in AppState::shared.
class ShareWorkers {
public:
    std::shared_ptr<ShareWorker> get(const std::string& path);

private:
    std::mutex mutex_;
    std::unordered_map<std::string, std::shared_ptr<ShareWorker>> workers_;
};
