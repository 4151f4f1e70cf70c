// What a snapshot request template shares with the subscription behind it: its state, and the requests that it owes an
// answer. A request waits until a recap begins, is pending while that lasts, and leaves with its last fragment. Any
// thread may call it, under any lock; but the ids that it returns may be the last copies.
#pragma once

#include <map>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "qormt_mutex.h"
#include "zrkapi_correlationregistry.h"

namespace Tarnwell {

class SnapshotContext {
public:
    enum State { PENDING, AVAILABLE, TERMINATED };
    using Requests = std::vector<OwnedCorrelationId>;

    SnapshotContext(OwnedCorrelationId statusId, std::weak_ptr<CorrelationRegistry> registry)
        : d_statusId(std::move(statusId)), d_registry(std::move(registry)) {}

    const OwnedCorrelationId& statusCorrelationId() const { return d_statusId; }
    State state() const;

    // Enters the id into the registry, in one step, so that no cancel comes between. 0, or a code and the last error.
    [[nodiscard]] int addWaitingRequest(bool* needsRecap, const OwnedCorrelationId& id,
                                        std::shared_ptr<const Canceller> canceller);
    void cancelRequests(std::span<const OwnedCorrelationId> ids);  // the caller's copies outlast this one's
    void forget(const OwnedCorrelationId& id);                     // a request whose call has thrown

    // Whether the state has changed. A recap that was under way is given up: its requests wait for the next one.
    bool makeAvailable();
    bool makePending();

    // The requests that this fragment of a recap answers.
    Requests answer(bool isFirstFragment, bool isLastFragment);

    // What these return, as what a last fragment answers, has been released from the registry.
    Requests takeWaitingRequests();
    Requests terminate();  // the waiting ones first

    void markReleased();
    bool isIdle() const;  // the application has let go of it and waits for no answer: it is to be ended

private:
    using Queue = std::map<uint64_t, OwnedCorrelationId>;  // in the order of their coming

    Requests release(std::initializer_list<Queue*> queues) REQUIRES(d_mutex);  // and empties them

    const OwnedCorrelationId d_statusId;
    const std::weak_ptr<CorrelationRegistry> d_registry;

    mutable qormt::Mutex d_mutex;
    State d_state GUARDED_BY(d_mutex) = PENDING;
    Queue d_waiting GUARDED_BY(d_mutex);
    Queue d_pending GUARDED_BY(d_mutex);
    std::unordered_map<CorrelationKey, uint64_t, CorrelationKey::Hash> d_numbers GUARDED_BY(d_mutex);  // of both
    uint64_t d_lastNumber GUARDED_BY(d_mutex) = 0;
    bool d_isReleased GUARDED_BY(d_mutex) = false;
};

}  // namespace Tarnwell
