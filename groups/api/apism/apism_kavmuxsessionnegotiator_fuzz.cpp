#include <cstdlib>

#include "apism_kavmuxsessionnegotiator.h"
#include "apism_testchannel.h"

using namespace Tarnwell::apism;

// Each side gets the bytes, and has a result at the latest when the connection ends.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* bytes, size_t length) {
    for (const auto side : {KavmuxSessionNegotiator::CLIENT_SIDE, KavmuxSessionNegotiator::SERVER_SIDE}) {
        int numResults = 0;
        TestChannel channel;
        KavmuxSessionNegotiator::Settings settings;
        settings.compressions = {1, 3};
        std::make_shared<KavmuxSessionNegotiator>(&channel, side, settings, [&](int, const SessionInfo&) {
            ++numResults;
        })->start();
        channel.receive({reinterpret_cast<const char*>(bytes), length});
        channel.close();
        if (numResults != 1) std::abort();
    }
    return 0;
}
