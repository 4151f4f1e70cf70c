// The subscriptions that an application hands to its session, which copies what it needs.
#pragma once

#include <zrkapi.h>

#include <deque>
#include <string>

#include "zrkapi_correlationid.h"

struct zrkapi_SubscriptionList {
    struct Entry {
        Tarnwell::OwnedCorrelationId id;
        std::string subscription;  // empty when none was given
        bool isResolved = false;
        bool isIdMadeByCaller = false;      // an AUTOGEN id, which subscribing refuses
        bool terminatesOnFailover = false;  // only the library's own subscriptions do
    };

    // Checks the string; an UNSET id is generated in the entry.
    [[nodiscard]] int add(const char* subscription, const zrkapi_CorrelationId& id, bool isResolved = false);

    // Copies of all entries of the source, which may be the list itself. Each is a use of its own of its id.
    void append(const zrkapi_SubscriptionList& source);

    std::deque<Entry> entries;  // they stay where they are: their texts are lent
};

namespace Tarnwell {

using SubscriptionListImpl = zrkapi_SubscriptionList;

}  // namespace Tarnwell
