// The service codes of a service's parts, and the messages which tell that parts are down or up again.
#pragma once

#include <span>
#include <vector>

#include "zrkapi_adminserviceholder.h"

namespace Tarnwell {

// Services have signed ids, and the wire has the same bits as unsigned codes.
struct ServiceStatusUtil {
    static int serviceId(unsigned code) { return int(code); }

    static unsigned publishingCode(const ServiceImpl& service) { return unsigned(service.defaultServiceId); }
    static std::vector<unsigned> subscriptionCodes(const ServiceImpl& service);  // none of a registered service
    static std::vector<unsigned> requestCodes(const ServiceImpl& service);

    // "ServiceDown" or "ServiceUp" with the parts that have these codes, and the endpoint unless that is empty. Null
    // for the cluster service.
    static Ref<MessageImpl> createMessage(const AdminServiceHolder& holder, bool isDown, const ServiceImpl& service,
                                          std::span<const unsigned> codes, const std::string& endpoint = "");

    static std::string print(const MessageImpl& message, int spacesPerLevel);  // for the log
};

}  // namespace Tarnwell
