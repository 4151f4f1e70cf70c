// Sends a provider's contributions, in their order and on a thread of its own. Those of one kind that have come while
// it was busy travel as one request, as far as a packet holds them. What the network answers is dropped.
#pragma once

#include <atomic>
#include <deque>
#include <span>

#include "qormt_condition.h"
#include "qormt_threadutil.h"
#include "qutl_log.h"
#include "zrkapi_eventqueueimpl.h"
#include "zrkapi_requestmanager.h"

namespace Tarnwell {

// Any thread may call it, but not the functions that it is given. Its destruction cancels the requests that have no
// answer yet.
class Contributor {
public:
    static constexpr size_t MAX_BATCH_SIZE = 32;

    // 0, or a code and the last error. Neither waits.
    using EncodeRequest = std::function<int(RequestParts*, const RequestImpl&)>;
    using SendRequest = std::function<int(const RequestImpl&, const OwnedCorrelationId&, const Ref<UserHandleImpl>&,
                                          const Ref<EventQueueImpl>&)>;

    Contributor(EncodeRequest encodeRequest, SendRequest sendRequest,
                const qutl::ObjectCategory& category)  // which outlives it
        : d_encodeRequest(std::move(encodeRequest)), d_sendRequest(std::move(sendRequest)), d_category(category) {}
    ~Contributor() { stop(false); }

    // 0, also when it runs already or has been stopped; or the system's error number.
    [[nodiscard]] int start();
    void close();  // it accepts nothing more
    // For good, after all that it has accepted is sent. Without isAsync it waits for that.
    void stop(bool isAsync);

    // Of a contribution event. 0; or a code and the last error: when it is closed, or the request could never be sent.
    [[nodiscard]] int contribute(std::unique_ptr<RequestImpl> request);

    uint64_t numAccepted() const;
    uint64_t numPassedOn() const;                  // that the sending function has had
    int numLosses() const { return d_numLosses; }  // how often it has refused

private:
    struct Contribution {
        std::unique_ptr<RequestImpl> request;
        int64_t numBytes;  // of its packets
    };
    using Batch = std::vector<Contribution>;

    void run();
    bool takeBatch(Batch* batch);
    int measure(int64_t* numBytes, const RequestImpl& request) const;
    void send(std::span<const Contribution> alike);

    const EncodeRequest d_encodeRequest;
    const SendRequest d_sendRequest;
    const qutl::ObjectCategory& d_category;
    const Ref<EventQueueImpl> d_answers = make<EventQueueImpl>();
    std::atomic<int> d_numLosses{0};

    mutable qormt::Mutex d_mutex;
    qormt::Condition d_changed;
    std::deque<Contribution> d_queue GUARDED_BY(d_mutex);
    uint64_t d_numAccepted GUARDED_BY(d_mutex) = 0;
    uint64_t d_numPassedOn GUARDED_BY(d_mutex) = 0;
    bool d_isClosed GUARDED_BY(d_mutex) = false;
    bool d_isStopping GUARDED_BY(d_mutex) = false;  // and closed
    bool d_isRunning GUARDED_BY(d_mutex) = false;
    std::optional<qormt::ThreadUtil::Handle> d_thread GUARDED_BY(d_mutex);  // until somebody joins it
};

}  // namespace Tarnwell
