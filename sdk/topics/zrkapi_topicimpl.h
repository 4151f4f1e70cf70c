// A topic that a provider publishes on. All handles to one topic are the same address. Any thread may use it.
#pragma once

#include <atomic>
#include <optional>
#include <string>

#include "qormt_mutex.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

// Whether what is published on the service's topics travels as requests: then they have no subscribers.
inline bool takesContributionRequests(const Ref<ServiceImpl>& service) {
    return service && service->publisherKind == ServiceImpl::REQUEST_RESPONSE_CONTRIBUTION;
}

class TopicImpl : public zrkapi_Topic {
public:
    enum SubscriptionState {
        UNSUBSCRIBED,
        CONTRIBUTED,  // of a request-response contribution service, which takes whatever is published
        SUBSCRIBED
    };

    // Who numbers its ticks: the library, or the publisher.
    enum SequenceMode { UNDECIDED, LOCAL, GLOBAL };

    TopicImpl(int64_t id, int sessionId, std::string topicString, std::string key, Ref<ServiceImpl> service)
        : id(id),
          sessionId(sessionId),
          key(std::move(key)),
          service(std::move(service)),
          d_topicString(std::move(topicString)) {}

    bool isControlTopic() const;

    // ---- Its other names

    std::string topicString() const;        // as the application wrote it; until it has, as the first subscriber did
    std::string resolvedString() const;     // with its query; the topic string where it wasn't resolved
    std::string stringWithOptions() const;  // as the last subscriber wrote it; without one, the resolved string

    void setResolution(std::string topicString, std::string resolvedString);
    void setStringWithOptions(std::string text);

    // ---- Who wants it. The application may create it many times, and deletes it as often.

    struct State {
        int numCreations;
        SubscriptionState subscriptionState;
    };

    // These return the state before them: of a creator and a subscriber who meet, just one sees the other.
    State addCreation();
    State removeCreation();  // if there is one
    State setSubscriptionState(SubscriptionState state);

    bool isCreated() const { return d_numCreations > 0; }
    bool isActive() const { return isCreated() && d_subscriptionState != UNSUBSCRIBED; }

    // Calls remove() unless it is created or subscribed to; nobody can begin to do so meanwhile.
    template <class Remove>
    void removeIfUnused(Remove remove) {
        qormt::LockGuard guard(d_mutex);
        if (!isCreated() && d_subscriptionState != SUBSCRIBED) remove();
    }

    // ---- The numbers of its ticks

    // The first message that is appended for it decides for good. Returns the mode before the call.
    SequenceMode decideSequenceMode(SequenceMode mode);
    SequenceMode sequenceMode() const { return d_sequenceMode; }

    // One thread at a time asks for numbers, as the subscriber manager's mutex sees to. So they are read and written,
    // but not changed in one step: each tick would have to wait for that until the one before has left the processor.
    int nextSequenceNumber() { return setSequenceNumber(sequenceNumber() + 1U); }  // wraps at 32 bits
    int recapSequenceNumber();  // that of the last tick; a first one where none was
    void raiseSequenceNumber(int number);

    const int64_t id;  // below -1, and unique within the session
    const int sessionId;
    const std::string key;  // with its service's own spelling
    const Ref<ServiceImpl> service;

private:
    int sequenceNumber() const { return d_sequenceNumber.load(std::memory_order_relaxed); }
    int setSequenceNumber(int number) {
        d_sequenceNumber.store(number, std::memory_order_relaxed);
        return number;
    }

    mutable qormt::Mutex d_mutex;
    std::string d_topicString GUARDED_BY(d_mutex);
    std::optional<std::string> d_resolvedString GUARDED_BY(d_mutex);
    std::optional<std::string> d_stringWithOptions GUARDED_BY(d_mutex);

    // Changed under the mutex, read without.
    std::atomic<int> d_numCreations{0};
    std::atomic<SubscriptionState> d_subscriptionState{UNSUBSCRIBED};

    std::atomic<SequenceMode> d_sequenceMode{UNDECIDED};
    std::atomic<int> d_sequenceNumber{0};
};

}  // namespace Tarnwell
