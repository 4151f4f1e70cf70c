// What the header of every packet costs: read it, find one of three options, write it. The peer copies the same bytes
// once and does nothing with them.
#include <benchmark/benchmark.h>

#include <cstring>
#include <string>

#include "apimsg_messageprolog.h"
#include "apimsg_vocabulary.h"

namespace {

using Tarnwell::apimsg::MessageProlog;
using Tarnwell::apimsg::OptionType;

// The buffer is sized after the options are in, since prologNumBytes() has to count them. The
// result is empty if an option or the final store is refused.
std::string header() {
    MessageProlog prolog(1214, 90);
    bool isAdded = prolog.addOption(OptionType::PROTOCOL_OPTION_TIMEOUT, 30u);
    // The &= evaluates its right side even after a failure, so one refused option leaves isAdded
    // false to the end.
    isAdded &= prolog.addOption(OptionType::PROTOCOL_OPTION_IDENTIFICATION, std::string(60, 'i'));
    isAdded &= prolog.addOption(OptionType::PROTOCOL_OPTION_TIMESTAMP, std::string(8, 't'));
    std::string bytes(prolog.prologNumBytes(), '\0');
    return isAdded && prolog.store(bytes.data(), static_cast<int>(bytes.size()), false) ? bytes : std::string();
}

void ours(benchmark::State& state) {
    const std::string received = header();
    std::string sent(received.size(), '\0');
    const int length = static_cast<int>(received.size());
    for (auto _ : state) {
        // A new prolog in each pass, so that load() doesn't meet the options of the pass before.
        MessageProlog prolog;
        // load() must take exactly the whole header; any other count ends the run.
        if (prolog.load(received.data(), length) != length) return state.SkipWithError("refused");
        // header() has put this option in, which is why the result is used without a test.
        benchmark::DoNotOptimize(prolog.findOption(OptionType::PROTOCOL_OPTION_TIMESTAMP)->data());
        // The header goes back out unchanged, so it needs the size of the one received, which is
        // what sent has.
        benchmark::DoNotOptimize(prolog.store(sent.data(), length, false));
        benchmark::ClobberMemory();
    }
}
BENCHMARK(ours)->Name("header, load + find option + store/ours");

void copy(benchmark::State& state) {
    const std::string received = header();
    std::string sent(received.size(), '\0');
    for (auto _ : state) {
        std::memcpy(sent.data(), received.data(), received.size());
        benchmark::DoNotOptimize(sent.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(copy)->Name("header, load + find option + store/memcpy");

}  // namespace
