// A program that reads far slower than a feed of a million ticks a second sends. SLOW_READER_SECS makes that last.
#include <chrono>
#include <thread>

#include "kit_all.h"
#include "network_marketdata.h"
#include "network_securities.h"

namespace Tarnwell::kit {
namespace {

using network::MarketData;
using std::chrono::steady_clock;

TEST(SlowReader, needsNoMoreMemoryAndIsToldOfEveryTickThatItMisses) {
    constexpr size_t MAX_BYTES_UNDER_WAY = 8'000'000;  // in the queue, and at the server: those of a tenth of a second
    const char* const secs = getenv("SLOW_READER_SECS");
    Server server;
    MarketData& market = server.subject<MarketData>();
    Options options(server.port());
    zrkapi_SessionOptions_setMaxEventQueueSize(options, 100);
    Session session(options);
    session.start();
    std::vector<int64_t> numAccounted;  // by id
    for (const network::Security& security : network::SECURITIES) {
        ASSERT_OK(session.subscribe({{std::string(security.symbol), std::ssize(numAccounted)}}));
        session.await("SubscriptionStreamsActivated");
        numAccounted.push_back(0);
    }

    int64_t numDelivered = 0, numLost = 0;
    const auto readEvent = [&] {
        for (const Message& message : session.nextEvent().messages()) {
            if (message == "DataLoss") {
                numLost += message["numMessagesDropped"].integer();
                numAccounted.at(message.id()) += message["numMessagesDropped"].integer();
            } else if (message == "Quote") {
                ++numDelivered;
                ASSERT_EQ(message["sequence"].integer(), ++numAccounted.at(message.id()));
            }
        }
    };
    const size_t numBytesBefore = numBytesUsed();
    size_t maxBytes = numBytesBefore;
    market.feed(1'000'000, 20);
    const auto end = steady_clock::now() + std::chrono::seconds(secs ? std::atoi(secs) : 1);
    while (!HasFailure() && (steady_clock::now() < end || numLost == 0)) {
        readEvent();
        maxBytes = std::max(maxBytes, numBytesUsed());
        std::this_thread::sleep_for(std::chrono::milliseconds(steady_clock::now() < end ? 2 : 20));
    }
    market.feed(0);
    const int64_t numSent = market.numTicksSent();
    while (!HasFailure() && numDelivered + numLost < numSent) readEvent();
    EXPECT_EQ(numDelivered + numLost, numSent);
    EXPECT_LT(maxBytes - numBytesBefore, MAX_BYTES_UNDER_WAY);
    std::cout << numSent << " ticks sent, " << numDelivered << " delivered, " << numLost << " reported lost; at most "
              << maxBytes - numBytesBefore << " more bytes in use\n";
}

}  // namespace
}  // namespace Tarnwell::kit
