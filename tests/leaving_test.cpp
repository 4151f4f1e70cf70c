// A process that leaves in the middle of its work. For a search, run this with --gtest_repeat.
#include "kit_all.h"
#include "network_marketdata.h"

namespace Tarnwell::kit {
namespace {

using Leaving = testing::TestWithParam<const char*>;
INSTANTIATE_TEST_SUITE_P(, Leaving, testing::Values("return", "dlclose", "main", "thread", "handler", "manager"),
                         [](const auto& info) { return std::string(info.param); });

TEST_P(Leaving, neitherCrashesNorHangs) {
    for (const Road road : {CONNECTOR, TLS}) {
        network::Settings settings = serverSettings(road);
        settings.recordsPackets = false;
        Server server(settings);
        server.subject<network::MarketData>().feed(2000);
        Strings arguments{LEAVER, LIBRARY, GetParam(), std::to_string(server.port())};
        if (road == TLS) std::ranges::copy(credentials("client"), std::back_inserter(arguments));
        EXPECT_EQ(Program(arguments).finish(), 0) << (road == TLS ? "over TLS" : "in clear");
    }
}

}  // namespace
}  // namespace Tarnwell::kit
