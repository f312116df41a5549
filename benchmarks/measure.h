#pragma once

#include <fstream>
#include <string>

#include <benchmark/benchmark.h>

/// Shows the time on the clock, and the processor time of all threads together.
inline void in_parallel(benchmark::internal::Benchmark* benchmark)
{
    benchmark->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
}

/// A figure of a process in megabytes, such as "VmRSS:", from its file in /proc.
inline double read_process_memory(const std::string& status_file, std::string_view name)
{
    std::ifstream status(status_file);
    double kilobytes = 0;
    for (std::string word; status >> word;) {
        if (word == name) status >> kilobytes;
    }
    return kilobytes / 1024;
}

/// Reports the most memory the program held while this existed.
class PeakMemory {
public:
    explicit PeakMemory(benchmark::State& state)
        : state_(state)
    {
        std::ofstream("/proc/self/clear_refs") << 5;
    }
    ~PeakMemory() { state_.counters["peak MB"] = read_process_memory("/proc/self/status", "VmHWM:"); }

private:
    benchmark::State& state_;
};
