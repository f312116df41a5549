#pragma once

#include <string>

/// Keeps the computer from falling asleep by itself. Closing its lid still works.
class SleepLock {
public:
    ~SleepLock() { release(); }

    /// Nothing happens where the system does not know such locks, or does not answer for two seconds.
    void take(const std::string& program, const std::string& reason);
    void release();

private:
    int lock_ = -1; // held for as long as it is open
};
