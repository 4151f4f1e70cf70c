#include "zrkapi_subscriptioninfo.h"

#include <gtest/gtest.h>

namespace Tarnwell {
namespace {

TEST(OngoingUpdates, GiveWayOnlyToThoseThatChangeMore) {
    // Rows are current, columns requested: none, failover, reroute, reresolve, with a given resolution, resubscribe.
    const std::string_view mayStart[] = {"yyyyyy", "---yyy", "---yyy", "---y-y", "---yyy", "-----y"};
    for (size_t current = 0; current < 6; ++current) {
        std::string row;
        for (int requested = 0; requested < 6; ++requested) {
            row += mayStartUpdate(OngoingUpdateType(current), OngoingUpdateType(requested)) ? 'y' : '-';
        }
        EXPECT_EQ(row, mayStart[current]);
    }
}

}  // namespace
}  // namespace Tarnwell
