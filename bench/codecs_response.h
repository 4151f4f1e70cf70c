// The message that the codecs are measured on.
#pragma once

#include <string>

#include "apimsg_subscription.h"

namespace Tarnwell {

inline apimsg::SubscriptionResponse response() {
    apimsg::SubscriptionResponse response;
    for (int i = 0; i < 100; ++i) {
        apimsg::SubscriptionResult& result = response.subscriptionResult.emplace_back();
        // Starting at 1000000 keeps the number at seven digits, so the texts are equally long.
        result.uts = "//service/prices/ticker/US" + std::to_string(1000000 + i);
        // Above 4,294,967,295, so the id doesn't fit in 32 bits.
        result.subscriptionStreamId = 5'000'000'000 + i;
        result.subscriptionHandle = i;
    }
    return response;
}

}  // namespace Tarnwell
