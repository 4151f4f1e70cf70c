// One call of publish: numbers the messages of an event, keeps those that can be replayed, and gathers one packet for
// each connection that any of them is for.
#pragma once

#include <list>
#include <memory_resource>

#include "apimsg_subscriptiondatamsgformatter.h"
#include "qutl_log.h"
#include "zrkapi_logmessage.h"
#include "zrkapi_pendingrecaprequestsmap.h"
#include "zrkapi_publishevent.h"
#include "zrkapi_sessioncontext.h"
#include "zrkapi_subscribertables.h"
#include "zrkapi_tickbuffercache.h"

namespace Tarnwell {

// Lives on the publishing thread's stack.
class Publication {
public:
    Publication(const SessionContext& context, const qutl::ObjectCategory& category, TickBufferCache* cache)
        : d_context(context), d_category(category), d_cache(*cache) {}

    // Under the subscriber manager's mutex, from the first message to the sending: so the ticks of a topic reach a
    // subscriber in the order of their numbers. The request is null for a message that answers none.
    void add(PublishMessageInfo& message, const RecapRequestContext* request, const SubscriberTables& tables);
    void send();

    // A recap leaves whole or not at all. One that has met a lost connection counts as given.
    bool hasLeft(const RecapRequestContext& request) const;

    // With no lock held: writes the log, and waits while too much output waits on the connections. 0, or the code and
    // the last error of a packet that was too large.
    [[nodiscard]] int finish();

private:
    struct Packet {
        Packet(const ConnectionContext& connection, qenbb::BlobBufferFactory* factory)
            : connection(connection), message(factory) {}

        ConnectionContext connection;
        apimsg::SubscriptionDataMsgFormatter message;
    };

    void append(const ConnectionContext& connection, std::string_view event);
    void cacheTick(int64_t topicId, int sequenceNumber, std::string_view event);

    // Keeps what write(LogMessage&) writes, if the log wants it.
    template <class Write>
    void note(int severity, Write write);

    const SessionContext& d_context;
    const qutl::ObjectCategory& d_category;
    TickBufferCache& d_cache;

    size_t d_numMessages = 0;
    std::optional<TickBufferCache::Clock::time_point> d_now;  // read for the first tick that is cached
    bool d_isTooLarge = false;
    std::vector<std::pair<int, LogMessage>> d_logLines;

    // The list of a few packets allocates nothing.
    char d_memory[1024];
    std::pmr::monotonic_buffer_resource d_arena{d_memory, sizeof d_memory, std::pmr::new_delete_resource()};
    std::pmr::list<Packet> d_packets{&d_arena};
};

}  // namespace Tarnwell
