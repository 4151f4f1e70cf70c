/*
 * Plays a proxy with arbitrary bytes to an Exchange, which has a user's name so that
 * authentication can be reached too, and aborts if it ever wants more than MAX_ANSWER bytes at
 * once.
 */
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "qavs5_exchange.h"

using Tarnwell::qavs5::Exchange;

// All that a proxy answers, one byte after another.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Exchange exchange({"example", 1080}, {"alice", "secret"});
    std::string_view answers(reinterpret_cast<const char*>(data), size);
    while (!answers.empty() && exchange.numWanted() > 0) {
        exchange.takeRequest();
        const size_t length = std::min(answers.size(), exchange.numWanted());
        if (length > Exchange::MAX_ANSWER) std::abort();
        exchange.receive(answers.substr(0, length));
        answers.remove_prefix(length);
    }
    return 0;
}
