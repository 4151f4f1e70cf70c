/*
 * Pins down the exact printed text of the pool settings and the connect options, the lookup of
 * attributes by name and number, and the conversions of ReadDataPolicy. The expected strings
 * depend on field order, default values and spacing, so a change to any of these in the
 * configuration has to be made here too.
 */
#include "qavmt_channelpoolconfiguration.h"

#include <gtest/gtest.h>

#include <sstream>

namespace Tarnwell::qavmt {
namespace {

// Calls print() directly, not operator<<, so that a test can choose between several lines (4) and
// one line (-1).
template <class T>
std::string printed(const T& value, int spacesPerLevel) {
    std::ostringstream stream;
    value.print(stream, 0, spacesPerLevel);
    return stream.str();
}

// The order is that of the attribute table, not of the ids, and the output ends with a line break.
TEST(ChannelPoolConfiguration, printsItsSettings) {
    EXPECT_EQ(printed(ChannelPoolConfiguration(), 4), R"([
    maxConnections = 1024
    maxThreads = 1
    writeQueueLowWater = 0
    writeQueueHighWater = 1048576
    readTimeout = 30
    metricsInterval = 30
    minOutgoingMessageSize = 1
    typOutgoingMessageSize = 1
    maxOutgoingMessageSize = 1048576
    minIncomingMessageSize = 1
    typIncomingMessageSize = 1
    maxIncomingMessageSize = 1024
    threadStackSize = 1048576
    threadName = ""
    addManagerIndexToThreadName = false
    collectTimeMetrics = true
    readDataPolicy = GREEDY
]
)");
}

TEST(ChannelPoolConfiguration, knowsItsAttributesByNameAndNumber) {
    const struct {
        const char* name;
        // 0 stands for a name that must not be found; no attribute has that id.
        int id;
    } cases[] = {
        {"MaxConnections", 1},
        {"MAXCONNECTIONS", 1},
        {"maxMessageSizeIn", 10},
        {"WriteCacheLowWat", 11},
        {"writecachehiwat", 12},
        {"MaxConnection", 0},
        {"", 0},
    };
    for (const auto& c : cases) {
        const auto info = ChannelPoolConfiguration::lookupAttributeInfo(c.name);
        EXPECT_EQ(info ? info->id : 0, c.id) << c.name;
    }
    // 0 and 18 lie just outside the valid ids on either side.
    for (int id = 0; id <= 18; ++id) {
        EXPECT_EQ(ChannelPoolConfiguration::lookupAttributeInfo(id).has_value(), id >= 1 && id <= 17) << id;
    }
    // An id yields the main name, not the alias.
    EXPECT_STREQ(ChannelPoolConfiguration::lookupAttributeInfo(12)->name, "WriteQueueHighWater");
}

TEST(ReadDataPolicy, hasNames) {
    ReadDataPolicy::Enum policy = ReadDataPolicy::GREEDY;
    EXPECT_EQ(ReadDataPolicy::fromString(&policy, "ROUND_ROBIN"), 0);
    EXPECT_EQ(policy, ReadDataPolicy::ROUND_ROBIN);
    EXPECT_EQ(ReadDataPolicy::fromString(&policy, "greedy"), -1);
    EXPECT_EQ(ReadDataPolicy::fromString(&policy, "GREEDY "), -1);
    EXPECT_EQ(ReadDataPolicy::fromInt(&policy, 2), -1);
    // Still the value from the first conversion: the three failed ones must not touch it.
    EXPECT_EQ(policy, ReadDataPolicy::ROUND_ROBIN);
    std::ostringstream stream;
    ReadDataPolicy::print(stream, 7, 0, -1);
    EXPECT_EQ(stream.str(), "(* UNKNOWN *)");
}

TEST(ConnectOptions, printOneEndpoint) {
    ConnectOptions options;
    // Shared by the three cases below, which differ only in the endpoint. It begins with a space,
    // so an unset endpoint leaves two spaces after the equals sign.
    const std::string rest =
        " numAttempts = 1 timeout = (0, 0) enableRead = true allowHalfOpenConnections = false alwaysEnqueue = false"
        " resolutionMode = 0 socketOptions = NULL localAddress = NULL ]";
    EXPECT_EQ(printed(options, -1), "[ serverEndpoint = " + rest);
    options.serverEndpoint = qavso::Endpoint{"host", 5};
    EXPECT_EQ(printed(options, -1), "[ serverEndpoint = host:5" + rest);
    options.serverEndpoint = qavso::IPv4Address("1.2.3.4", 5);
    EXPECT_EQ(printed(options, -1), "[ serverEndpoint = 1.2.3.4:5" + rest);
    EXPECT_EQ(testing::PrintToString(options), "[ 1.2.3.4:5 1 (0, 0) true false false 0 NULL NULL ]");
    // Compares only the beginning, up to enableRead; the remaining fields aren't checked.
    EXPECT_TRUE(printed(ListenOptions(), 4)
                    .starts_with("[\n    serverAddress = 0.0.0.0:0\n    backlog = 1\n"
                                 "    timeout = NULL\n    enableRead = true\n"));
}

}  // namespace
}  // namespace Tarnwell::qavmt
