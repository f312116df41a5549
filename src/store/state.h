#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <thread>
#include <typeindex>
#include <unordered_map>

#include "store/background.h"

/// What all request handlers share, from start to end of the program. Made by create_app_state.
struct AppState {
    std::filesystem::path app_dir; // settings files
    std::filesystem::path data_root; // everything else
    std::string session_token;
    std::string origin; // "http://127.0.0.1:" and the port
    bool development = false;
    std::atomic<std::uint64_t> active_requests{0};
    BackgroundWork background;

    /// While everything that the work may use is still there.
    ~AppState() { background.end(); }

    /// The one value of type T of this program run, made at its first use. Each folder keeps its own
    /// caches and tables of running work here, with their own mutexes. T is default-constructed.
    template <class T>
    T& shared() const
    {
        const std::lock_guard lock(parts_mutex_);
        auto& part = parts_[typeid(T)];
        if (!part) part = std::make_shared<T>();
        return *static_cast<T*>(part.get());
    }

private:
    friend class DataLock;
    std::mutex data_mutex_;
    std::atomic<std::thread::id> data_lock_owner_{};
    mutable std::mutex parts_mutex_;
    mutable std::unordered_map<std::type_index, std::shared_ptr<void>> parts_;
};

/// Held by every read-modify-write of application data, settings files, canvases and journals, from
/// the read to the write. A function that needs it held takes it as an argument; one that takes it
/// itself wants the AppState instead, and one that does neither a const AppState. So what runs below the
/// lock cannot take it again. Nobody waits for the network or for another program with it.
class DataLock {
public:
    explicit DataLock(AppState& state)
        : state_(state)
    {
        if (state.data_lock_owner_ == std::this_thread::get_id()) {
            throw std::logic_error("the data lock is taken a second time by the same thread");
        }
        state.data_mutex_.lock();
        state.data_lock_owner_ = std::this_thread::get_id();
    }
    ~DataLock()
    {
        state_.data_lock_owner_ = std::thread::id();
        state_.data_mutex_.unlock();
    }
    DataLock(const DataLock&) = delete;
    DataLock& operator=(const DataLock&) = delete;

    const AppState& state() const { return state_; }

private:
    AppState& state_;
};
