// Runs the benchmarks, then sets each scenario's peers beside it. A benchmark is named scenario/ours or scenario/PEER;
// several repetitions of it count with their median.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <string>
#include <vector>

namespace {

class Comparison : public benchmark::ConsoleReporter {
public:
    void ReportRuns(const std::vector<Run>& runs) override {
        // The base class still prints the usual table; the times are only collected here and
        // compared in Finalize.
        ConsoleReporter::ReportRuns(runs);
        for (const Run& run : runs) {
            // Aggregates of repetitions are skipped, as the median is taken here from the single
            // runs, and failed runs have no usable time.
            if (run.run_type != Run::RT_Iteration || run.error_occurred) continue;
            const std::string& name = run.run_name.function_name;
            // The last slash separates the peer, so a scenario may contain slashes:
            // queue/pull/ours belongs to queue/pull.
            const size_t slash = name.rfind('/');
            if (slash == std::string::npos) continue;
            // The adjusted time is in the run's own unit. Half a millisecond becomes 0.5 * 1e9 /
            // 1e3, or 500,000 ns.
            const double nanoseconds =
                run.GetAdjustedRealTime() * 1e9 / benchmark::GetTimeUnitMultiplier(run.time_unit);
            d_times[name.substr(0, slash)][name.substr(slash + 1)].push_back(nanoseconds);
        }
    }

    void Finalize() override {
        std::printf("\n%-44s %12s   peers (how many times slower they are)\n", "scenario", "ours");
        for (auto& [scenario, times] : d_times) {
            // Without our time there is nothing to divide by, for example when a filter selected
            // only a peer.
            if (!times.contains("ours")) continue;
            const double ours = median(times["ours"]);
            std::printf("%-44s %9.1f ns", scenario.c_str(), ours);
            for (auto& [peer, peerTimes] : times) {
                if (peer == "ours") continue;
                const double other = median(peerTimes);
                std::printf("   %s %.1f ns (%.2f)", peer.c_str(), other, other / ours);
            }
            std::printf("\n");
        }
    }

private:
    static double median(std::vector<double>& times) {
        // This reorders the vector, which must not be empty. With an even number it picks the
        // upper middle: 10, 20, 30 and 40 give 30.
        std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
        return times[times.size() / 2];
    }

    std::map<std::string, std::map<std::string, std::vector<double>>> d_times;
};

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    Comparison comparison;
    benchmark::RunSpecifiedBenchmarks(&comparison);
}
