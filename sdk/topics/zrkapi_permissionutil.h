// Permission requests and their answers, between the network's form and the application's.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "apimsg_topicstring.h"

namespace Tarnwell {

class FieldImpl;

// Whether somebody may have these topics, and under which names.
struct PermissionRequest {
    std::vector<std::string> topics;
    std::optional<int> uuid = {}, applicationId = {}, seatType = {};
    std::optional<std::string> userName = {}, appName = {}, serviceName = {}, deviceAddress = {};
};

struct PermissionUtil {
    using Topics = std::multiset<std::string>;  // one that was asked for twice is answered twice

    // The elements of a "PermissionRequest".
    static void fillRequest(FieldImpl* elements, const PermissionRequest& request);

    // From the elements of a "PermissionResponse", which may answer only these topics. 0; or a code and the last
    // error, and the response has the results before the one that was refused.
    [[nodiscard]] static int readResponse(apimsg::ResolveResponse* response, const FieldImpl& elements,
                                          const Topics& unanswered);
};

}  // namespace Tarnwell
