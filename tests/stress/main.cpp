// Plays rounds for so many seconds, on servers that are plain and clustered, in clear and over TLS, each at least once.
// In the end one provider shows that it could go on for months.
//
//     stress_sessions SEED SECONDS
//
// It aborts at the first thing that doesn't hold, and says what that is. The library logs only if ZRKAPI_LOGLEVEL is
// set.
#include <iostream>

#include "kit_leftovers.h"
#include "stress_chance.h"
#include "stress_registrar.h"
#include "stress_round.h"
#include "stress_watchdog.h"

using namespace Tarnwell;
using namespace Tarnwell::stress;
using std::chrono::milliseconds;
using std::chrono::steady_clock;

namespace {

constexpr int NUM_KINDS_OF_ROUNDS = 4;
constexpr size_t MEMORY_TOLERANCE_BYTES = 3'000'000;  // the pools of the simulated network keep what they once needed

}  // namespace

int main(int argc, char** argv) {
    if (argc != 3) return std::cerr << "Usage: stress_sessions SEED SECONDS\n", 2;
    setenv("ZRKAPI_LOGLEVEL", "OFF", 0);
    g_nextSeed = static_cast<unsigned>(std::atoi(argv[1])) << 20;
    const milliseconds duration = std::chrono::seconds(std::atoi(argv[2]));
    const steady_clock::time_point end = steady_clock::now() + duration;
    startWatchdog();

    size_t numBytesWhenWarm = 0;
    int numLives = 0;
    Tally tally;
    for (int round = 0; round < NUM_KINDS_OF_ROUNDS || steady_clock::now() < end; ++round) {
        const bool isClustered = round % 2, hasTls = round / 2 % 2;
        std::cout << "Round " << round + 1 << (isClustered ? ", clustered" : ", plain") << (hasTls ? ", TLS" : "")
                  << ": " << std::flush;
        const milliseconds stormTime = std::min(duration / NUM_KINDS_OF_ROUNDS, milliseconds(500 + below(7000)));
        numLives += Round(isClustered, hasTls ? kit::TLS : kit::CONNECTOR).play(stormTime, &tally);
        std::cout << numLives << " lives so far, " << kit::numBytesUsed() << " bytes in use" << std::endl;
        if (round == NUM_KINDS_OF_ROUNDS - 2) numBytesWhenWarm = kit::numBytesUsed();  // TLS has been set up by now
    }
    for (const auto& [type, count] : tally) std::cout << count << ' ' << type << ", ";
    std::cout << "in all" << std::endl;
    if (kit::numBytesUsed() > numBytesWhenWarm + MEMORY_TOLERANCE_BYTES) fail("Memory has grown");
    registerAgainAndAgain();
    std::cout << "It holds\n";
}
