// The questions whether a peer is alive whose answers somebody waits for. Each ends exactly once.
#pragma once

#include <memory>

#include "apism_scheduler.h"
#include "qencc_objectcatalog.h"

namespace Tarnwell::apism {

// Any thread may call every function.
class PeerChecks {
public:
    enum Result { ANSWERED, TIMED_OUT, SESSION_DESTROYED };
    using Callback = qor::function<void(int result)>;

    PeerChecks() = default;
    PeerChecks(const PeerChecks&) = delete;
    PeerChecks& operator=(const PeerChecks&) = delete;
    ~PeerChecks();

    // The handle by which the answer names the check, or 0 when there are too many.
    int add(Callback callback, const Scheduler& scheduler, std::chrono::milliseconds timeout);

    void onAnswer(int handle);
    bool withdraw(int handle);  // without a callback; false when it has ended

private:
    struct RequestContext {
        Callback callback;
        Scheduler::Cancel cancelTimeout;
    };
    using Catalog = qencc::ObjectCatalog<RequestContext>;

    // Shared with the time-outs, so that nobody has to wait for one that is just running.
    const std::shared_ptr<Catalog> d_open = std::make_shared<Catalog>();
};

}  // namespace Tarnwell::apism
