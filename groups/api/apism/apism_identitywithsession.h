// A user or an application together with the connection that it has come by, for logs. Not used by sessions.
#pragma once

#include <ostream>

#include "apimsg_identityrecord.h"
#include "apism_sessioninfo.h"

namespace Tarnwell::apism {

struct DeliveryPoint {
    explicit DeliveryPoint(const SessionInfo& info) : asid(info.asid), firmNumber(info.firmNumber) {}

    std::string toString() const { return "A=" + std::to_string(asid) + ",F=" + std::to_string(firmNumber); }

    int asid;
    int firmNumber;
};

struct IdentityWithSession {
    DeliveryPoint deliveryPoint() const { return DeliveryPoint(sessionInfo); }

    apimsg::IdentityFields fields;
    SessionInfo sessionInfo;
};

inline std::ostream& operator<<(std::ostream& stream, const DeliveryPoint& point) { return stream << point.toString(); }

inline std::ostream& operator<<(std::ostream& stream, const IdentityWithSession& identity) {
    return stream << identity.fields << ", delivery point " << identity.deliveryPoint() << ", session info = { "
                  << identity.sessionInfo << " }";
}

}  // namespace Tarnwell::apism
