// The value of a field of a self-describing event, as its wire type gives it.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "apimsg_selfdescfield.h"
#include "zrkapi_value.h"

namespace Tarnwell {

// Something odd about a field, for the log.
struct SelfDescFault {
    int severity;
    std::string text;
    bool isOfLength = false;
};

struct SelfDescValue {
    using Report = std::function<void(const SelfDescFault&)>;

    // Nothing for a field without a valid value; the null flag is up to the caller. Dates and times are valid and have
    // the parts that their wire type has.
    static std::optional<Value> decode(const apimsg::SelfDescField& field, const Report& report);
};

}  // namespace Tarnwell
