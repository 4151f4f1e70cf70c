#include "zrkapi_publication.h"

#include <algorithm>

#include "zrkapi_labelutil.h"
#include "zrkapi_requester.h"

namespace Tarnwell {
namespace {

using qutl::Severity;

constexpr const char* MALFORMED_EVENT =
    " Likely cause is an attempt to publish a malformed event. All preceding and future behavior is undefined.";

bool isTooLarge(const qenbb::Blob& payload) { return payload.length() > MAX_PAYLOAD_LENGTH; }

}  // namespace

template <class Write>
void Publication::note(int severity, Write write) {
    if (qutl::isWanted(qutl::linked(d_category), severity))
        write(d_logLines.emplace_back(severity, LogMessage()).second);
}

void Publication::add(PublishMessageInfo& message, const RecapRequestContext* request, const SubscriberTables& tables) {
    ++d_numMessages;
    const PublishMessageInfo::Metadata& metadata = message.metadata;
    TopicImpl& topic = *metadata.topic;
    if (topic.sessionId != d_context.sessionId || !topic.isCreated()) {
        return note(Severity::WARN, [&](LogMessage& line) {
            line << "Trying to publish on topic that has not been created. Topic = " << topic.topicString();
        });
    }

    const bool isGlobal = topic.sequenceMode() == TopicImpl::GLOBAL;
    const int number = isGlobal  ? metadata.sequenceNumber.value_or(0)
                       : request ? topic.recapSequenceNumber()
                                 : topic.nextSequenceNumber();
    // A new subscriber hasn't asked for its recap.
    const bool isForced = request && request->kind == RecapRequestContext::NEW_SUBSCRIPTION &&
                          metadata.eventId == ServiceImpl::RECAP_EVENT_ID;
    const int eventId = isForced ? static_cast<int>(ServiceImpl::FORCED_RECAP_EVENT_ID) : metadata.eventId;
    const bool shouldCache = isGlobal && !request;
    note(Severity::TRACE, [&](LogMessage& line) {
        line << "Received Tick. Topic = " << topic.topicString() << " Sequence number = " << number
             << " publishEventId = " << eventId << " should cache = " << shouldCache;
    });
    if (request) return append(request->connection, request->canEncode ? message.encode(eventId, number) : "");

    const SubscriberTables::Connections* const subscribers = tables.findSubscribers(topic);
    const std::string_view event = subscribers || shouldCache ? message.encode(eventId, number) : "";
    if (shouldCache) cacheTick(topic.id, number, event);
    if (subscribers) {
        for (const ConnectionContext& connection : *subscribers) append(connection, event);
    } else {
        note(Severity::DEBUG, [&](LogMessage& line) {
            (line << "Publishing data on unsubscribed topic uts = " << topic.topicString())
                .addAttribute(LabelUtil::topicIdLabel(topic.id));
        });
    }
}

void Publication::append(const ConnectionContext& connection, std::string_view event) {
    if (event.empty()) {
        return note(Severity::ERROR, [](LogMessage& line) { line << "Error appending tick." << MALFORMED_EVENT; });
    }
    const auto found = std::ranges::find(d_packets, connection, &Packet::connection);
    Packet& packet =
        found != d_packets.end() ? *found : d_packets.emplace_back(connection, d_context.blobBufferFactory.get());
    if (!isTooLarge(packet.message.blob())) packet.message.appendEvent(apimsg::SubscriptionDataEvent(event.data()));
}

void Publication::cacheTick(int64_t topicId, int sequenceNumber, std::string_view event) {
    if (event.empty()) {
        return note(Severity::ERROR, [](LogMessage& line) { line << "Error caching tick." << MALFORMED_EVENT; });
    }
    qenbb::Blob payload(d_context.blobBufferFactory.get());
    apimsg::SubscriptionDataMsgFormatter(&payload).appendEvent(apimsg::SubscriptionDataEvent(event.data()));
    if (!d_now) d_now = TickBufferCache::Clock::now();
    d_cache.add({{topicId, static_cast<uint32_t>(sequenceNumber)}}, apimsg::MessageType::SUBSCRIPTION_DATA,
                std::move(payload), *d_now);
}

void Publication::send() {
    for (const auto& [connection, packet] : d_packets) {
        const int rc =
            Requester(connection)
                .sendPacket(d_context.platformProxy.get(), apimsg::MessageType::SUBSCRIPTION_DATA, 0, packet.blob());
        // Any other refusal comes from a connection that is ending, and its subscribers with it.
        if (rc == ZRKAPI_ERROR_IO_ERROR && isTooLarge(packet.blob())) d_isTooLarge = true;
    }
}

bool Publication::hasLeft(const RecapRequestContext& request) const {
    const auto packet = std::ranges::find(d_packets, request.connection, &Packet::connection);
    return request.canEncode && (packet == d_packets.end() || !isTooLarge(packet->message.blob()));
}

int Publication::finish() {
    for (const auto& [severity, line] : d_logLines) ZRK_LOG_AT(d_category, severity) << line;
    if (d_packets.empty()) {
        ZRK_LOG_TO(d_category, TRACE) << "Received event with " << d_numMessages << " ticks. Sent 0 ticks on the wire.";
    }
    for (const auto& [connection, packet] : d_packets) {
        ZRK_LOG_TO(d_category, DEBUG) << connection << " <-- publishing " << packet.numEvents() << " events out of "
                                      << d_numMessages;
        d_context.platformProxy->flush(connection);
    }
    return d_isTooLarge ? fail(ZRKAPI_ERROR_IO_ERROR, "Message is too large to send.") : 0;
}

}  // namespace Tarnwell
