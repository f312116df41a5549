#pragma once

#include <fstream>
#include <string>

#include <benchmark/benchmark.h>

/// Shows the time on the clock, and the processor time of all threads together.
inline void in_parallel(benchmark::internal::Benchmark* benchmark)
{
    benchmark->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
}

/// Reports the most memory the program held while this existed.
class PeakMemory {
public:
    explicit PeakMemory(benchmark::State& state)
        : state_(state)
    {
        std::ofstream("/proc/self/clear_refs") << 5;
    }
    ~PeakMemory()
    {
        std::ifstream status("/proc/self/status");
        for (std::string word; status >> word;) {
            if (word != "VmHWM:") continue;
            double kilobytes = 0;
            status >> kilobytes;
            state_.counters["peak MB"] = kilobytes / 1024;
        }
    }

private:
    benchmark::State& state_;
};
