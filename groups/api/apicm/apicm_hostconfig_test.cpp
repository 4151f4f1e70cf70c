#include "apicm_hostconfig.h"

#include <gtest/gtest.h>

#include <sstream>

#include "qenat_print.h"

TEST(HostConfig, printsItsDefaults) {
    std::ostringstream stream;
    stream << Tarnwell::qenat::printed(Tarnwell::apicm::HostConfig());
    EXPECT_EQ(stream.str(),
              "[ name = \"\" host = \"\" port = 0 siteId = 0 priority = 0 connectionParameters = [ features = \"\" "
              "keepAlive = [ disable = false sendAliveTimeout = 0 recvAliveTimeout = 0 inactivityInterval = 10000 "
              "aliveResponseTmout = 3000 inactivityRetries = 0 ] direction = CLIENT negotiationTimeout = 10 "
              "sslHandshakeTimeout = 10 supportSsl = false ] ]");
}
