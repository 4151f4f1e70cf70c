#include "zrkapi_connectioncontext.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>
#include <vector>

using namespace Tarnwell;

TEST(ConnectionContext, isOrderedByPlatformThenConnection) {
    const std::vector<ConnectionContext> ordered{NO_CONNECTION, PRIMARY_CONNECTION, {0, 7}, {0, 8}, {1, 0}};
    EXPECT_TRUE(std::is_sorted(ordered.begin(), ordered.end()));
    EXPECT_EQ(std::adjacent_find(ordered.begin(), ordered.end()), ordered.end());
    EXPECT_EQ(ordered[2], ConnectionContext(0, 7));
}

TEST(ConnectionContext, printsItsNameAlone) {
    std::ostringstream stream;
    ConnectionContext(12, 1234).print(stream, 3, 4);
    stream << PRIMARY_CONNECTION;
    EXPECT_EQ(stream.str(), "[12/1234][-1/0]");
}
