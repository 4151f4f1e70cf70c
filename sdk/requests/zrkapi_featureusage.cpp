#include "zrkapi_featureusage.h"

#include <algorithm>

#include "qutl_log.h"

namespace Tarnwell {

std::string extractFeatureUsage(std::string_view label) {
    ZRK_LOG_CATEGORY("zrkapi.LabelUtil");
    constexpr std::string_view prefix = "FeatureUsage//";
    std::string usage;
    for (size_t start = 0, end; start < label.size(); start = end + 1) {
        end = std::min(label.find('\n', start), label.size());
        const std::string_view line = label.substr(start, end - start);
        if (!line.starts_with(prefix) || line == prefix) continue;
        if (line.find('&') != line.npos) {
            ZRK_LOG(WARN) << "Invalid character '&' found in request label " << label;
            continue;
        }
        if (!usage.empty()) usage += '&';
        usage += line.substr(prefix.size());
    }
    return usage;
}

}  // namespace Tarnwell
