#include "records/record_lock.h"

#include <map>

namespace {

/// One lock for each record that was worked on in this run of the program.
class RecordLocks {
public:
    std::mutex& of(const std::string& key)
    {
        const std::lock_guard lock(mutex_);
        return locks_[key];
    }

private:
    std::mutex mutex_;
    std::map<std::string, std::mutex> locks_;
};

}

RecordLock::RecordLock(const AppState& state, const std::string& key)
    : lock_(state.shared<RecordLocks>().of(key))
{
}
