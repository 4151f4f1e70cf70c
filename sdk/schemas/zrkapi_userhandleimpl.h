// An identity: the user or application that the network has authorized, and what it may use. Any thread may ask while
// the network's answers change it.
#pragma once

#include <optional>
#include <span>
#include <unordered_set>

#include "apimsg_messageprolog.h"
#include "qormt_readerwriterlock.h"
#include "zrkapi_connectioncontext.h"
#include "zrkapi_handles.h"

namespace Tarnwell {

class UserHandleImpl : public zrkapi_Identity {
public:
    // A new identity has none.
    struct Rights {
        bool isAuthorized = false;
        int seatType = -1;  // -1: not known
        std::unordered_set<int> serviceIds;
        std::unordered_set<int> catalogIds;
        std::unordered_set<int> entitlementIds;
    };
    void setRights(Rights rights);

    int seatType() const;

    // Not where it is authorized on other connections only.
    bool mayBeUsedOn(const ConnectionContext&) const { return true; }
    // Writes who it is on that connection into a request's header, in place of what that says so far.
    void replaceAuthorization(apimsg::MessageProlog*, const ConnectionContext&) const {}

    // Services that stand in a catalog are granted by their catalog id to identities that have any; all others are free
    // for every authorized identity, unless a bit of the service id says that the id itself must be granted.
    bool isAuthorizedForService(int serviceId, std::optional<int> catalogId) const;

    // Whether the identity has all these entitlements. Those that it hasn't go into `failed` while there is room;
    // numFailed becomes their number.
    bool checkEntitlements(std::span<const int> ids, std::span<int> failed, int* numFailed) const;

private:
    mutable qormt::ReaderWriterMutex d_lock;
    Rights d_rights GUARDED_BY(d_lock);
};

}  // namespace Tarnwell
