#include "zrkapi_platformproxy.h"

#include <array>

namespace Tarnwell {

std::optional<std::string> PlatformProxy::getConnectionProperty(ConnectionProperty property,
                                                                const ConnectionContext& context) const {
    static constexpr std::array NAMES{"LOCAL_IPADDRESS", "CLUSTER_INFO_SUPPORTED", "SUBMGMT_SUPPORTED"};
    if (size_t(property) < NAMES.size()) return getTransportProperty(NAMES[property], context);
    ZRK_LOG_CATEGORY("PlatformProxy");
    ZRK_LOG(WARN) << "Unknown connection property: " << int(property);
    return std::nullopt;
}

}  // namespace Tarnwell
