#include "zrkapi_hostlookup.h"

#include "qavso_hostresolver.h"
#include "qormt_threadutil.h"

namespace Tarnwell {

using qormt::LockGuard;

std::shared_ptr<HostLookup> HostLookup::begin(const std::string& host) {
    const std::shared_ptr<HostLookup> lookup(new HostLookup(host));
    qormt::ThreadAttributes attributes;
    attributes.detachedState = qormt::ThreadAttributes::e_CREATE_DETACHED;
    qormt::ThreadUtil::Handle thread{};
    const int rc = qormt::ThreadUtil::createWithSignalsBlocked(&thread, attributes, [lookup] { lookup->run(); });
    return rc == 0 ? lookup : nullptr;
}

bool HostLookup::hasFailed() const {
    LockGuard guard(d_mutex);
    return d_answer && d_answer->empty();
}

void HostLookup::await(Callback callback) {
    LockGuard guard(d_mutex);
    if (!d_answer) return d_callback.swap(callback);
    const Addresses answer = *d_answer;
    guard.unlock();
    callback(answer);
}

void HostLookup::run() {
    Addresses answer;
    if (qavso::HostResolver::getAddresses(&answer, d_host.c_str()) != 0) answer.clear();
    Callback callback;
    {
        LockGuard guard(d_mutex);
        d_answer = answer;
        callback.swap(d_callback);
    }
    if (callback) callback(answer);
}

}  // namespace Tarnwell
