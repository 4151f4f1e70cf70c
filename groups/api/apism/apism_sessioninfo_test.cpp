/*
 * Checks how versions and feature lines are read, and how a SessionInfo is printed. The tests for
 * versions set the strict parse() against the lenient fromPeerText(). Those for features and
 * printing build a SessionInfo themselves, so no connection or session is needed. Most go through
 * a table of cases, where the text is printed on failure if it is what tells the cases apart.
 */
#include "apism_sessioninfo.h"

#include <gmock/gmock.h>

#include <sstream>

using namespace Tarnwell;
using apism::SessionInfo;
using apism::SessionInfoUtil;
using apism::VersionNumber;

// A failure in part i gives -3 - i, so both "1.x" and "1.2x" give -4 for their second part. So
// does 2147483648, one more than an int holds, which shows as well that the comment before the 1
// was skipped. A fifth part isn't looked at, and after a failure the version must still be
// 0.0.0.0.
TEST(VersionNumber, readsDottedText) {
    const struct {
        const char* text;
        int result;
        VersionNumber version;
    } cases[] = {
        {"1.2", 0, {1, 2}}, {"3.13.1.7.9", 0, {3, 13, 1, 7}}, {" 4", 0, {4, 0}}, {"1.x", -4, {}}, {"1.2x", -4, {}},
        {"", -2, {}},       {"/* */1.2147483648", -4, {}},    {nullptr, -1, {}}};
    for (const auto& c : cases) {
        VersionNumber version;
        EXPECT_EQ(VersionNumber::parse(&version, c.text), c.result) << (c.text ? c.text : "null");
        EXPECT_EQ(version, c.version);
    }
    EXPECT_EQ(VersionNumber(3, 13, 1, 255).toString(), "3.13.1.255");
}

// Here a part that can't be read stays 0 and the next is still taken. 300 becomes 44, as only the
// low eight bits are kept (300 - 256). The text with a null character needs its length of 12
// given, and what follows the null must not count.
TEST(VersionNumber, readsWhatPeersWrite) {
    EXPECT_EQ(VersionNumber(3, 13, 1, 255).toPeerText(), "Version 3.13.1.255");
    const struct {
        std::string_view text;
        VersionNumber version;
    } cases[] = {{"Version 3.13.1.255", {3, 13, 1, 255}},
                 {"Release:2.1 beta", {2, 1}},
                 {std::string_view("Version 4\0.7", 12), {4, 0}},
                 {"Version x.300", {0, 44}},
                 {"Version 2147483648.1", {0, 1}},
                 {"Version ", {}},
                 {"", {}}};
    for (const auto& c : cases) EXPECT_EQ(VersionNumber::fromPeerText(c.text), c.version) << c.text;
}

// An unfinished line and a blank one end the reading, so Y is not reached; a line without a value
// is merely passed over.
TEST(Features, endAtTheFirstLineThatIsNone) {
    const struct {
        const char* text;
        int numFeatures;
    } cases[] = {{"A:1\r\nB:2\r\n", 2}, {"A:1\r\nB:2", 1}, {"A:\r\nB:2\r\n", 1}, {"X:1\r\n\r\nY:2\r\n", 1}, {"", 0}};
    for (const auto& c : cases) {
        SessionInfo info;
        EXPECT_EQ(SessionInfoUtil::addFeatures(&info, c.text), c.numFeatures) << c.text;
        EXPECT_EQ(int(info.features.size()), c.numFeatures);
    }
}

TEST(Features, tellWhoThePeerIs) {
    SessionInfo info;
    // SUBMGMT_SUPPORTED comes twice to show that the first value, "yes", decides: only "1" counts
    // as on, and the second line doesn't help.
    SessionInfoUtil::addFeatures(&info,
                                 "hostname: srv1 \r\nHOSTIPPORT: 10.1.2.3:8194\r\nTASKNAME:tsk\r\n"
                                 "InstanceHandleNotification: TRUE\r\nALIVE_REQUEST_SUPPORTED: 1\r\n"
                                 "SUBMGMT_SUPPORTED:yes\r\nSUBMGMT_SUPPORTED:1\r\n");
    EXPECT_EQ(info.reportedHostname, "srv1");
    EXPECT_EQ(info.reportedTaskname, "tsk");
    EXPECT_EQ(info.reportedPeerAddress, qavso::IPv4Address("10.1.2.3", 8194));
    EXPECT_TRUE(info.instanceHandleNotification);
    EXPECT_TRUE(info.isAliveRequestSupported());
    EXPECT_FALSE(info.isSubMgmtSupported());
    EXPECT_EQ(*info.findFeature("hostname"), "srv1");
    EXPECT_EQ(info.findFeature("HOSTNAME"), nullptr);

    // Neither address is acceptable, the first for its host and the second for its negative port,
    // so the port 8194 from above must remain.
    for (const char* address : {"HOSTIPPORT:nowhere:1\r\n", "HOSTIPPORT:1.1.1.1:-5\r\n"}) {
        SessionInfoUtil::addFeatures(&info, address);
        EXPECT_EQ(info.reportedPeerAddress->port(), 8194) << address;
    }
}

// An empty reported host name is set here, not absent, and must be left out like a missing one.
// The last case has three spellings of this machine, which shrink to one.
TEST(SessionInfo, describesThePeerWithoutRepeatingItself) {
    const struct {
        const char *address, *hostname, *reportedHostname, *expected;
    } cases[] = {{"127.0.0.1", "", "", "localhost:8194"},
                 {"10.1.2.3", "", "srv1", "10.1.2.3/srv1:8194"},
                 {"10.1.2.3", "srv1", "srv1", "srv1/10.1.2.3:8194"},
                 {"127.0.0.1", "127.0.0.1", "LOCALHOST", "localhost:8194"}};
    for (const auto& c : cases) {
        SessionInfo info;
        info.peerAddress = qavso::IPv4Address(c.address, 8194);
        info.reportedHostname = c.reportedHostname;
        std::ostringstream stream;
        SessionInfoUtil::printPeer(stream, info, c.hostname);
        EXPECT_EQ(stream.str(), c.expected);
    }
}

TEST(SessionInfo, printsWhatIsSet) {
    SessionInfo info;
    // Bits 0 and 1, so the list of schemes isn't empty and gets printed; the cipher is left empty
    // and must not appear.
    info.compressionSchemesAsked = 3;
    std::ostringstream stream;
    stream << info;
    EXPECT_THAT(stream.str(), testing::StartsWith("Application Version = 0.0.0.0 Protocol Version = 0.0.0.0"));
    EXPECT_THAT(stream.str(), testing::HasSubstr(" compressionSchemesAsked = [ "));
    EXPECT_THAT(stream.str(), testing::Not(testing::HasSubstr("negotiatedCipher")));
}
