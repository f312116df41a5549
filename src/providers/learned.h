#pragma once

#include <array>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "providers/route.h"

/// What refusals have taught about connections, by their address, path and model, until the program ends: so
/// the next order goes out in the right form at once. Kept in AppState::shared<Learned<Fact>>().
template <class Fact>
class Learned {
public:
    /// What was kept for the route; a default Fact without.
    Fact find(const UpstreamRoute& route)
    {
        const std::lock_guard lock(mutex_);
        const auto found = facts_.find(key_of(route));
        return found == facts_.end() ? Fact() : found->second;
    }
    void keep(const UpstreamRoute& route, Fact fact)
    {
        const std::lock_guard lock(mutex_);
        facts_[key_of(route)] = std::move(fact);
    }

private:
    using Key = std::array<std::string, 3>;

    static Key key_of(const UpstreamRoute& route)
    {
        return {route.base, get_json_str(route.extra, "upstreamPath"), route.upstream_model_id};
    }

    std::mutex mutex_;
    std::map<Key, Fact> facts_;
};

/// Whether the connection is a relay that lacks the path of the model's maker, and sells it in OpenAI's form
/// instead. It has said so with a MissingPath.
struct RelayForm {
    bool is_needed = false;
};
