// A process that leaves in the middle of its work. For a search, run this with --gtest_repeat.
#include "kit_all.h"
#include "network_marketdata.h"
#include "network_providers.h"

namespace Tarnwell::kit {
namespace {

Strings leaver(const char* way, const Server& server, Road road) {
    Strings command{LEAVER, LIBRARY, way, std::to_string(server.port())};
    if (road == TLS) std::ranges::copy(credentials("client"), std::back_inserter(command));
    return command;
}

using Leaving = testing::TestWithParam<const char*>;
INSTANTIATE_TEST_SUITE_P(, Leaving, testing::Values("return", "dlclose", "main", "thread", "handler", "manager"),
                         [](const auto& info) { return std::string(info.param); });

TEST_P(Leaving, neitherCrashesNorHangs) {
    for (const auto& [road, usesOpenSsl] : {std::pair{CONNECTOR, false}, {TLS, false}, {TLS, true}}) {
        network::Settings settings = serverSettings(road);
        settings.recordsPackets = false;
        Server server(settings);
        server.subject<network::MarketData>().feed(2000);
        Strings command = leaver(GetParam(), server, road);
        if (usesOpenSsl) command.push_back("openssl");
        EXPECT_EQ(Program(command).finish(), 0) << testing::PrintToString(command);
    }
}

TEST(GlobalSession, publishesUntilItIsDestroyed) {
    for (const Road road : {CONNECTOR, TLS}) {
        Server server(serverSettings(road));
        Session subscriber(Options(server.port(), road));
        subscriber.start();
        Program program(leaver("global", server, road));
        server.subject<network::Providers>().awaitRegistration(network::Providers::QUOTES_CODE);
        ASSERT_OK(subscriber.subscribe({{"//zrk/quotes/ticker/ALDR", 1}}));
        EXPECT_EQ(program.finish(), 0);
        subscriber.await("SubscriptionStreamsActivated");
        int numTicks = 0;
        while (subscriber.next() == "Quote") ++numTicks;
        EXPECT_EQ(numTicks, 100) << (road == TLS ? "over TLS" : "in clear");
    }
}

}  // namespace
}  // namespace Tarnwell::kit
