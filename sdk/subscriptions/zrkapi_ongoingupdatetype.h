// What is going on with a data set of a subscription. Its name for the log is qenat::toString(type).
#pragma once

#include <array>
#include <string_view>

#include "qenat_type.h"

namespace Tarnwell {

enum class OngoingUpdateType { NONE, FAILOVER, REROUTE, RERESOLVE, RERESOLVE_WITH_UTS, RESUBSCRIBE };
constexpr std::array<std::string_view, 6> enumerators(OngoingUpdateType) {
    return {"none", "failover", "reroute", "reresolve", "reresolveWithUTS", "resubscribe"};
}

}  // namespace Tarnwell
