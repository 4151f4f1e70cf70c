/*
 * Drives the strategy with sequences of platform events and counts how often it reports a started
 * session. Each Session owns a strategy whose callback increments d_numStarted, and its state()
 * gives -1 for a platform that isn't known. The cases cover priority between platforms, refused
 * transitions, clusters and merged duplicates.
 */
#include "zrkapi_sessionstartedstrategy.h"

#include <gtest/gtest.h>

using Strategy = Tarnwell::SessionStartedStrategy;

namespace {

// Holds a pointer to a member function, so that the table of cases can list events as data.
struct Event {
    void (Strategy::*event)(int);
    int platformId;
};
constexpr auto failing = &Strategy::fail;
constexpr auto legacy = &Strategy::legacySuccess;
constexpr auto discovering = &Strategy::subscriptionManagementConnected;
constexpr auto isolated = &Strategy::isolatedSuccess;
constexpr auto cluster = &Strategy::clusterSuccess;

struct Session {
    int d_numStarted = 0;
    Strategy d_strategy;

    // The callback captures this, so a Session must stay where it was built.
    explicit Session(const std::vector<int>& platforms, int numStartAttempts = 1)
        : d_strategy(
              platforms, [this] { ++d_numStarted; }, numStartAttempts, 1) {}

    int state(int platformId) {
        Strategy::PlatformState state;
        return d_strategy.platformState(platformId, &state) == 0 ? int(state) : -1;
    }
};

}  // namespace

TEST(SessionStarted, waitsForTheMoreWantedPlatform) {
    const struct {
        const char* what;
        std::vector<Event> events;
        int numStarted;
    } cases[] = {
        {"first connects", {{legacy, 0}}, 1},
        {"only the second connects", {{legacy, 1}}, 0},
        {"the second connects, the first fails", {{legacy, 1}, {failing, 0}}, 1},
        {"all fail", {{failing, 0}, {failing, 1}, {failing, 0}}, 0},
        {"first in discovery", {{discovering, 0}, {legacy, 1}}, 0},
        {"first discovered alone", {{discovering, 0}, {isolated, 0}}, 1},
        {"first discovered in a cluster", {{discovering, 0}, {cluster, 0}}, 1},
        {"discovery after a failure doesn't hold up the second", {{failing, 0}, {discovering, 0}, {legacy, 1}}, 1},
        {"every event that finds it started says so", {{legacy, 0}, {failing, 1}}, 2},
    };
    for (const auto& c : cases) {
        // Each case gets a new session with one start attempt, so a single failure ends the
        // privilege of a platform in discovery.
        Session session({0, 1});
        for (const Event& event : c.events) (session.d_strategy.*event.event)(event.platformId);
        EXPECT_EQ(session.d_numStarted, c.numStarted) << c.what;
    }
}

TEST(SessionStarted, refusesImpossibleSteps) {
    Session session({0});
    session.d_strategy.isolatedSuccess(0);
    EXPECT_EQ(session.state(0), Strategy::UNKNOWN);
    session.d_strategy.subscriptionManagementConnected(0);
    session.d_strategy.legacySuccess(0);
    EXPECT_EQ(session.state(0), Strategy::DISCOVERING);
    // Below, just past and far past the one known id: all three are ignored.
    for (const int unknown : {-1, 1, 1000}) session.d_strategy.legacySuccess(unknown);
    EXPECT_EQ(session.d_numStarted, 0);
}

TEST(SessionStarted, waitsForTheWholeCluster) {
    Session session({0});
    session.d_strategy.subscriptionManagementConnected(0);
    session.d_strategy.addAssociated(0, 7);
    session.d_strategy.clusterSuccess(0);
    // Platform 0 is connected, but 7 is still UNKNOWN in the same set.
    EXPECT_EQ(session.d_numStarted, 0);
    session.d_strategy.subscriptionManagementConnected(7);
    // Needs no clusterSuccess, as the set already has two members.
    EXPECT_EQ(session.state(7), Strategy::CONNECTED_CLUSTER);
    EXPECT_EQ(session.d_numStarted, 1);
}

TEST(SessionStarted, givesADuplicatesPlaceToThePlatformThatStays) {
    Session session({0, 1, 2});
    session.d_strategy.legacySuccess(2);
    EXPECT_EQ(session.d_numStarted, 0);
    // Moves 2 from the third set into the first, the only one considered, which starts the session
    // at once.
    session.d_strategy.mergePlatforms(0, 2);
    EXPECT_EQ(session.d_numStarted, 1);
    // The merged id is no longer known, so the event ends before the callback.
    session.d_strategy.fail(0);
    EXPECT_EQ(session.state(0), -1);
    EXPECT_EQ(session.d_numStarted, 1);
}

TEST(SessionStarted, countsThePlatformThatStaysAsConnectedThoughItWasNotKnown) {
    Session session({0, 1});
    // Returns early, so 1000 stays unknown until the merge adds it.
    session.d_strategy.addAssociated(5, 1000);  // nor is its master
    session.d_strategy.mergePlatforms(0, 1000);
    EXPECT_EQ(session.state(1000), Strategy::CONNECTED_CLUSTER);
    EXPECT_EQ(session.d_numStarted, 1);
}

TEST(SessionStarted, goesOnWhenThePlatformThatStaysHasFailedMeanwhile) {
    Session session({0, 1, 2});
    session.d_strategy.legacySuccess(2);
    session.d_strategy.fail(1);
    // The first set now holds only the failed 1 and the second is empty, so consideration runs on
    // to the third, where 2 is connected.
    session.d_strategy.mergePlatforms(0, 1);
    EXPECT_EQ(session.d_numStarted, 1);
}
