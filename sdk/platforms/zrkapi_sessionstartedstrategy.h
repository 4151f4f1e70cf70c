// Decides when a session that connects to several platforms counts as started.
//
// Platforms stand in sets, in the order of priority. The first set is considered alone; the next one joins when every
// platform considered so far has failed. The first considered set with news decides: a platform without an outcome
// makes the session wait, a connected one starts it. So a less wanted server doesn't start the session while a more
// wanted one is still being tried.
//
// It never gives up: that is the platform controller's decision. Calls must come one at a time.
#pragma once

#include <functional>
#include <set>
#include <vector>

#include "qutl_log.h"
#include "zrkapi_logmessage.h"

namespace Tarnwell {

class SessionStartedStrategy {
public:
    enum PlatformState {
        UNKNOWN,
        ATTEMPTED,    // the last attempt failed
        DISCOVERING,  // connected, and waiting to learn whether the server belongs to a cluster
        CONNECTED_LEGACY,
        CONNECTED_ISOLATED,
        CONNECTED_CLUSTER
    };

    // The callback runs inside the event that starts the session, and again inside every later one that finds it
    // started.
    SessionStartedStrategy(const std::vector<int>& platformIds, std::function<void()> sessionStartedCallback,
                           int numStartAttempts, int sessionId);

    // What became of a platform's connection attempt.
    void fail(int platformId);
    void legacySuccess(int platformId);
    void subscriptionManagementConnected(int platformId);
    void isolatedSuccess(int platformId);
    void clusterSuccess(int platformId);

    // The new connection of `duplicate` leads to the same place as that of `toKeep`, which takes its position.
    void mergePlatforms(int duplicate, int toKeep);
    // The cluster of `master` also has the platform `associate`.
    void addAssociated(int master, int associate);

    // 0, or -1 for a platform that isn't known.
    [[nodiscard]] int platformState(int platformId, PlatformState* state) const;

private:
    using ConsiderationSet = std::set<int>;

    struct PlatformStatus {
        bool isKnown = false;
        PlatformState state = UNKNOWN;
        int numFailedAttempts = 0;  // since the platform last connected
    };

    const PlatformStatus* findPlatformStatus(int platformId) const;  // null for one that isn't known
    PlatformStatus* beginEvent(const char* event, int platformId);
    void addPlatform(int platformId);
    void connect(const char* event, int platformId, std::initializer_list<PlatformState> from, PlatformState to);

    ConsiderationSet* findConsiderationSet(int platformId);
    ConsiderationSet* mergeConsiderationSets(int a, int b);
    bool isInMultiPlatformSet(int platformId);

    bool isFullyAttempted() const;
    bool considerNextSet();
    void expandConsideration();

    template <class Predicate>
    bool anyPlatform(const ConsiderationSet& set, Predicate predicate) const;
    bool isPendingDiscovery(const ConsiderationSet& set) const;
    bool isSessionStarted() const;
    void checkSessionStarted();

    std::vector<ConsiderationSet> d_considerationSets;  // in the order of priority; a merge leaves an empty one
    size_t d_numUnderConsideration = 0;
    std::vector<PlatformStatus> d_platforms;  // by platform id
    std::function<void()> d_sessionStartedCallback;
    int d_numStartAttempts;
    qutl::ObjectCategory d_category;
};

LogMessage aboutPlatform(std::string_view text, int platformId);  // for the log

}  // namespace Tarnwell
