#include "qavs5_networkdescription.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace Tarnwell::qavs5;

namespace {

template <class T>
std::string toText(const T& value) {
    std::ostringstream stream;
    stream << value;
    return stream.str();
}

template <class T>
std::string toPrintedText(const T& value, int spacesPerLevel) {
    std::ostringstream stream;
    value.print(stream, 0, spacesPerLevel);
    return stream.str();
}

}  // namespace

TEST(NetworkDescription, keepsProxiesInLevels) {
    NetworkDescription network;
    EXPECT_FALSE(NetworkDescriptionUtil::isWellFormed(network));
    EXPECT_EQ(network.appendProxy(1, {"px9", 1080}), 0u);
    EXPECT_FALSE(NetworkDescriptionUtil::isWellFormed(network));
    EXPECT_EQ(network.appendProxy(0, {"px1", 1080}), 0u);
    EXPECT_EQ(network.appendProxy(0, {"px2", 1080}, {"alice", "secret"}), 1u);
    EXPECT_TRUE(NetworkDescriptionUtil::isWellFormed(network));
    EXPECT_EQ(toText(network),
              "Proxy level 0: [ px1:1080 ] [ px2:1080 [ \"alice\" \"*****\" ] ]\nProxy level 1: [ px9:1080 ]\n");

    NetworkDescriptionUtil::setCredentialsForAll(&network, {"bob", "x"});
    EXPECT_EQ(network.proxies(0)[1], (ProxyDescription{{"px2", 1080}, {"bob", "x"}}));
    EXPECT_NE(network.proxies(1)[0], (ProxyDescription{{"px9", 1080}, {"bob", "y"}}));
}

TEST(NetworkDescription, printsWithoutPasswords) {
    NetworkDescription network;
    network.appendProxy(0, {"px1", 1080}, {"", "secret"});
    EXPECT_EQ(toPrintedText(network, 4), R"([
    level 0 = [
        [
            address = [
                hostname = "px1"
                port = 1080
            ]
            credentials = [
                username = ""
                password = "*****"
            ]
        ]
    ]
]
)");
    EXPECT_EQ(toPrintedText(network, -1),
              "[ level 0 = [ [ address = [ hostname = \"px1\" port = 1080 ] "
              "credentials = [ username = \"\" password = \"*****\" ] ] ] ]");
    EXPECT_EQ(toText(network.proxies(0)[0]), "[ px1:1080 ]");
}

TEST(DetailedStatus, namesTheAddressThatItConcerns) {
    EXPECT_EQ(toText(DetailedStatus{"Success", {"px1", 0}}), "[ \"Success\" ]");
    const DetailedStatus status{"Unable to negotiate.", {"px1", 1080}};
    EXPECT_EQ(toText(status), "[ \"Unable to negotiate.\" [ hostname = \"px1\" port = 1080 ] ]");
    EXPECT_EQ(toPrintedText(status, -1),
              "[ description = \"Unable to negotiate.\" address = [ hostname = \"px1\" port = 1080 ] ]");
}
