/*
 * Tracks the state of each platform and works out after each accepted outcome or merge whether the
 * session has started. An outcome changes one platform's state and ends in checkSessionStarted,
 * which scans the considered sets in order and runs the callback synchronously. After
 * construction, only a failure or a merge can widen the consideration, so those two call
 * expandConsideration before the check. Sets are emptied but not removed from their vector,
 * because d_numUnderConsideration counts from its front.
 */
#include "zrkapi_sessionstartedstrategy.h"

#include <algorithm>

#include "zrkapi_loggingutil.h"
#include "zrkapi_logmessage.h"

namespace Tarnwell {

namespace {

// Relies on the order of the enum: the connected states come last, so DISCOVERING doesn't count as
// connected.
bool isConnected(SessionStartedStrategy::PlatformState state) {
    return state >= SessionStartedStrategy::CONNECTED_LEGACY;
}

}  // namespace

LogMessage aboutPlatform(std::string_view text, int platformId) {
    return (LogMessage() << text).addAttribute("PlatformId", platformId);
}

SessionStartedStrategy::SessionStartedStrategy(const std::vector<int>& platformIds,
                                               std::function<void()> sessionStartedCallback, int numStartAttempts,
                                               int sessionId)
    : d_sessionStartedCallback(std::move(sessionStartedCallback)), d_numStartAttempts(numStartAttempts) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.sessionstartedstrategy", sessionId);
    for (const int platformId : platformIds) {
        addPlatform(platformId);
        d_considerationSets.push_back({platformId});
    }
    // With no set considered yet, isFullyAttempted is trivially true, so this brings in the first
    // set. An empty platform list leaves the count at 0.
    expandConsideration();
}

// ---- Platforms

void SessionStartedStrategy::addPlatform(int platformId) {
    // The id is the index, so the gaps get entries that stay unknown: id 1000 needs 1001 entries.
    // Resizing can move the entries, so no PlatformStatus pointer may be held across this call.
    if (size_t(platformId) >= d_platforms.size()) d_platforms.resize(size_t(platformId) + 1);
    d_platforms[platformId].isKnown = true;
}

const SessionStartedStrategy::PlatformStatus* SessionStartedStrategy::findPlatformStatus(int platformId) const {
    if (platformId >= 0 && size_t(platformId) < d_platforms.size() && d_platforms[platformId].isKnown) {
        return &d_platforms[platformId];
    }
    ZRK_LOG_TO(d_category, DEBUG) << aboutPlatform("Platform is not known ", platformId);
    return nullptr;
}

// Makes the same test as findPlatformStatus but doesn't log, as callers also use it just to ask
// whether a platform is known. On -1, *state is left untouched.
int SessionStartedStrategy::platformState(int platformId, PlatformState* state) const {
    if (platformId < 0 || size_t(platformId) >= d_platforms.size() || !d_platforms[platformId].isKnown) return -1;
    *state = d_platforms[platformId].state;
    return 0;
}

// ---- Events

SessionStartedStrategy::PlatformStatus* SessionStartedStrategy::beginEvent(const char* event, int platformId) {
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << event << " called for ").addAttribute("PlatformId", platformId);
    return const_cast<PlatformStatus*>(findPlatformStatus(platformId));
}

// Unlike connect, takes a known platform from any state, connected ones included.
void SessionStartedStrategy::fail(int platformId) {
    PlatformStatus* const platform = beginEvent("fail", platformId);
    if (!platform) return;
    platform->state = ATTEMPTED;
    ++platform->numFailedAttempts;
    // Has to come before the check, since a connected platform further down counts only once its
    // set is considered. If 1 is connected and 0 fails, the count goes from 1 to 2 and the session
    // starts.
    expandConsideration();
    checkSessionStarted();
}

void SessionStartedStrategy::connect(const char* event, int platformId, std::initializer_list<PlatformState> from,
                                     PlatformState to) {
    PlatformStatus* const platform = beginEvent(event, platformId);
    if (!platform) return;
    // A refused event leaves the state alone and skips the check, so it can't run the callback
    // even if the session has already started.
    if (std::find(from.begin(), from.end(), platform->state) == from.end()) {
        ZRK_LOG_TO(d_category, ERROR) << "Illegal state transition from " << int(platform->state) << " to " << int(to)
                                      << " attempted.";
        return;
    }
    platform->state = to;
    // A set with several platforms is already known to be a cluster, so its member skips
    // discovery. A later clusterSuccess for it would be refused.
    if (to == DISCOVERING && isInMultiPlatformSet(platformId)) platform->state = CONNECTED_CLUSTER;
    // DISCOVERING keeps the failure count, because isPendingDiscovery still needs it.
    if (isConnected(platform->state)) platform->numFailedAttempts = 0;
    checkSessionStarted();
}

void SessionStartedStrategy::legacySuccess(int platformId) {
    connect("legacySuccess", platformId, {UNKNOWN, ATTEMPTED}, CONNECTED_LEGACY);
}

void SessionStartedStrategy::subscriptionManagementConnected(int platformId) {
    connect("subscriptionManagementConnected", platformId, {UNKNOWN, ATTEMPTED}, DISCOVERING);
}

void SessionStartedStrategy::isolatedSuccess(int platformId) {
    connect("isolatedSuccess", platformId, {DISCOVERING}, CONNECTED_ISOLATED);
}

void SessionStartedStrategy::clusterSuccess(int platformId) {
    connect("clusterSuccess", platformId, {DISCOVERING}, CONNECTED_CLUSTER);
}

void SessionStartedStrategy::mergePlatforms(int duplicate, int toKeep) {
    ZRK_LOG_TO(d_category, DEBUG) << "mergePlatforms called for " << duplicate << " (duplicate) " << toKeep
                                  << " (to keep)";
    PlatformState state;
    if (platformState(duplicate, &state) != 0) return;
    // Events for the duplicate are ignored from here on, though its id stays in a set until the
    // erase below.
    d_platforms[duplicate].isKnown = false;
    if (platformState(toKeep, &state) != 0) {  // an instance of a cluster whose master wasn't known
        addPlatform(toKeep);
        d_platforms[toKeep].state = CONNECTED_CLUSTER;
    }

    ConsiderationSet* const set = mergeConsiderationSets(toKeep, duplicate);
    if (!set) {
        ZRK_LOG_TO(d_category, WARN) << "mergePlatforms failed to find consideration set for platforms " << toKeep
                                     << " or " << duplicate;
        return;
    }
    // isFullyAttempted reads states without asking isKnown, so a duplicate left in the set would
    // still count with its last state.
    set->erase(duplicate);
    expandConsideration();  // the platform that stays may have failed since
    checkSessionStarted();
}

void SessionStartedStrategy::addAssociated(int master, int associate) {
    ZRK_LOG_TO(d_category, DEBUG) << "addAssociated called for " << master << " (master) " << associate
                                  << " (associate)";
    PlatformState state;
    if (platformState(master, &state) != 0) {
        ZRK_LOG_TO(d_category, WARN) << "master not known, no platforms added";
        return;
    }
    // A new associate starts as UNKNOWN, which makes the whole set wait for its outcome.
    addPlatform(associate);
    mergeConsiderationSets(master, associate);
}

// ---- Sets

SessionStartedStrategy::ConsiderationSet* SessionStartedStrategy::findConsiderationSet(int platformId) {
    const auto set = std::find_if(d_considerationSets.begin(), d_considerationSets.end(),
                                  [=](const ConsiderationSet& candidate) { return candidate.contains(platformId); });
    // The pointer stays valid because the vector doesn't grow after construction.
    return set == d_considerationSets.end() ? nullptr : &*set;
}

bool SessionStartedStrategy::isInMultiPlatformSet(int platformId) {
    if (const ConsiderationSet* set = findConsiderationSet(platformId)) return set->size() > 1;
    ZRK_LOG_TO(d_category, WARN) << "No consideration set contains platform " << platformId;
    return false;
}

SessionStartedStrategy::ConsiderationSet* SessionStartedStrategy::mergeConsiderationSets(int a, int b) {
    ZRK_LOG_TO(d_category, DEBUG) << "mergeConsiderationSets(" << a << ", " << b << " )";
    ConsiderationSet* const setOfA = findConsiderationSet(a);
    ConsiderationSet* const setOfB = findConsiderationSet(b);
    if (!setOfA && !setOfB) {
        ZRK_LOG_TO(d_category, WARN) << "Could not find consideration sets for platforms " << a << " or " << b;
        return nullptr;
    }
    if (!setOfA || !setOfB) {
        const int missing = setOfA ? b : a;
        ZRK_LOG_TO(d_category, DEBUG) << "mergeConsiderationSets could not find platform " << missing << '.';
        ConsiderationSet* const set = setOfA ? setOfA : setOfB;
        set->insert(missing);
        return set;
    }
    // The sets lie in the order of priority: the earlier one takes all.
    ConsiderationSet* const earlier = std::min(setOfA, setOfB);
    // Moves the ids over and leaves the later set empty in its place, so the positions of the
    // others and d_numUnderConsideration remain right.
    if (setOfA != setOfB) earlier->merge(*std::max(setOfA, setOfB));
    return earlier;
}

// ---- Decisions

bool SessionStartedStrategy::isFullyAttempted() const {
    // Empty sets count as attempted, and so does having no set under consideration.
    const auto considered = d_considerationSets.begin() + d_numUnderConsideration;
    return std::all_of(d_considerationSets.begin(), considered, [this](const ConsiderationSet& set) {
        return std::all_of(set.begin(), set.end(), [this](int id) { return d_platforms[id].state == ATTEMPTED; });
    });
}

bool SessionStartedStrategy::considerNextSet() {
    if (d_numUnderConsideration == d_considerationSets.size()) {
        ZRK_LOG_TO(d_category, DEBUG) << "All sets under consideration";
        return false;
    }
    ++d_numUnderConsideration;
    ZRK_LOG_TO(d_category, DEBUG) << "Under consideration: first " << d_numUnderConsideration << " sets of "
                                  << d_considerationSets.size();
    return true;
}

void SessionStartedStrategy::expandConsideration() {
    // Loops because the next set may be empty or have failed before its turn. If set 0 has failed,
    // set 1 is empty and set 2 is connected, the count goes from 1 to 3.
    while (isFullyAttempted()) {
        ZRK_LOG_TO(d_category, DEBUG) << "All sets under consideration are fully attempted.  "
                                         "Adding more connections for consideration, if possible.";
        if (!considerNextSet()) return;
    }
}

// Gives false for an empty set, so isSessionStarted passes over the sets that merges leave behind.
template <class Predicate>
bool SessionStartedStrategy::anyPlatform(const ConsiderationSet& set, Predicate predicate) const {
    return std::any_of(set.begin(), set.end(), [&](int platformId) {
        const PlatformStatus* const platform = findPlatformStatus(platformId);
        if (platform) return predicate(*platform);
        ZRK_LOG_TO(d_category, WARN) << "Failed ot obtain status for platform id " << platformId;
        return false;
    });
}

// Lets a lone platform in discovery hold up the sets after it only while it has failed fewer than
// d_numStartAttempts times. With a limit of 1, a platform that failed once and then reaches
// discovery gives 1 < 1, which is false, and the next set may decide.
bool SessionStartedStrategy::isPendingDiscovery(const ConsiderationSet& set) const {
    return set.size() == 1 && anyPlatform(set, [this](const PlatformStatus& platform) {
               return platform.state == DISCOVERING && platform.numFailedAttempts < d_numStartAttempts;
           });
}

bool SessionStartedStrategy::isSessionStarted() const {
    for (size_t i = 0; i < d_numUnderConsideration; ++i) {
        const ConsiderationSet& set = d_considerationSets[i];
        // Asked before the test for a connection, so one member without an outcome holds back a
        // set in which another is connected.
        if (anyPlatform(set, [](const PlatformStatus& platform) { return platform.state == UNKNOWN; })) return false;
        if (anyPlatform(set, [](const PlatformStatus& platform) { return isConnected(platform.state); })) return true;
        if (isPendingDiscovery(set)) return false;
    }
    return false;
}

void SessionStartedStrategy::checkSessionStarted() {
    if (!isSessionStarted()) return;
    ZRK_LOG_TO(d_category, INFO) << "Session started.";
    // Runs after the states and sets are up to date, so the callback can read the new state
    // through platformState.
    d_sessionStartedCallback();
}

}  // namespace Tarnwell
