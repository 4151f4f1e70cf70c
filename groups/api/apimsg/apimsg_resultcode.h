// The outcomes that replies carry.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "qenat_type.h"

namespace Tarnwell::apimsg {

using Result = qenat::Customized<int, qenat::isWithin<0, 14>>;

// Defines the outcome of one reply item: a result number limited by its type, optional details,
// and a list of exceptions that each wrap an ErrorInfo. This predicate joins two separate ranges,
// which a single isWithin can't express: 3 passes by the first and 103 by the second, while 0 and
// 50 are refused.
constexpr bool isResultCode(const int& value) {
    return qenat::isWithin<1, 24>(value) || qenat::isWithin<101, 106>(value);
}
using ResultCodes = qenat::Customized<int, isResultCode>;

struct ErrorInfo {
    std::string source;
    int code = 0;
    std::string category;
    std::string errorMessage;
    std::optional<std::string> subcategory;

    ATTRIBUTES(ErrorInfo) = {ATTRIBUTE(source), ATTRIBUTE(code), ATTRIBUTE(category), ATTRIBUTE(errorMessage),
                             ATTRIBUTE(subcategory)};
};

struct SubscriptionException {  // a problem with one field of a subscription
    std::optional<std::string> field;
    ErrorInfo errorInfo;

    ATTRIBUTES(SubscriptionException) = {ATTRIBUTE(field), ATTRIBUTE(errorInfo)};
};

struct ResultCode {  // the outcome of one item of a reply
    Result result;
    std::optional<std::string> resultText;
    std::optional<std::string> sourceId;
    std::optional<int> resultCode;
    std::optional<std::string> category;
    // Needs no std::optional, as an empty list already says that there are no exceptions; MAY_LACK
    // marks it below.
    std::vector<SubscriptionException> exceptions;
    std::optional<std::string> subcategory;
    std::optional<bool> reroutable;

    ATTRIBUTES(ResultCode) = {ATTRIBUTE(result),      ATTRIBUTE(resultText), ATTRIBUTE(sourceId),
                              ATTRIBUTE(resultCode),  ATTRIBUTE(category),   ATTRIBUTE(exceptions, MAY_LACK),
                              ATTRIBUTE(subcategory), ATTRIBUTE(reroutable)};
};

}  // namespace Tarnwell::apimsg
