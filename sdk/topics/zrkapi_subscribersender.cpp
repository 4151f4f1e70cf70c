/*
 * Builds and sends the packets that tell subscribers about their requests, lost subscriptions and
 * available topics. Replies and losses are filled in as message structures that
 * sendControlMessage() encodes and hands to the requester. Topic lists go out as numbered data
 * events on the control topic's stream, through broadcastAvailabilityEvent(). Long contents are
 * split over several packets. Encoding failures are logged and not reported to the manager.
 */
#include "zrkapi_subscribersender.h"

#include <sstream>

#include "apimsg_selfdesceventformatter.h"
#include "apimsg_subscription.h"
#include "apimsg_subscriptiondatamsgformatter.h"
#include "qenat_print.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_topicstringutil.h"

namespace Tarnwell {
namespace {

using apimsg::MessageType;

constexpr int RESULT_SUBSCRIPTION_FAILURE = 5, RESULT_REFUSED = 11;       // results on the wire
constexpr uint32_t TOPICS_AVAILABLE = 10002, TOPICS_UNAVAILABLE = 10003;  // event ids
constexpr size_t MAX_TOPICS_PER_LIST = 1000;

// A topic is announced without its service: "//ns/svc/a/b" goes out as "a/b".
apimsg::TopicEventEntry entryOf(const TopicImpl& topic) {
    return {std::string(TopicStringUtil::topic(topic.stringWithOptions()))};
}

// A SubscriptionResult or a ResubscriptionResult.
template <class Result>
Result makeResult(const std::string& topicString, int64_t topicId, int code) {
    Result result;
    result.uts = topicString;
    // Both fields carry the same id; a refused subscription has 0 in both.
    result.subscriptionStreamId = result.subscriptionHandle = topicId;
    (void)result.resultCode.result.set(code);
    return result;
}

}  // namespace

template <class Message>
void SubscriberSender::sendControlMessage(const ReplyTo& to, int messageType, const Message& message) const {
    // Logged before encoding, so the line appears even if the message then can't be sent.
    ZRK_LOG_TO(d_category, DEBUG) << to.requester.connection << " <-- " << qenat::printed(message);
    // Encoded completely before anything is sent: on failure the subscriber gets no packet at all
    // rather than part of one.
    qenbb::Blob payload(d_context.blobBufferFactory.get());
    if (const int rc = Requester::encode(&payload, message)) {
        ZRK_LOG_TO(d_category, ERROR) << (LogMessage() << "Failed to encode " << MessageType::toString(messageType))
                                             .addAttribute(LabelUtil::resultCodeLabel(rc));
        return;
    }
    to.requester.sendPacket(d_context.platformProxy.get(), messageType, apimsg::Encoding::e_BER, payload,
                            to.isMoreToCome);
}

// Each reply holds a single result, so a request for several topics is answered by several
// packets, and isMoreToCome tells the subscriber whether to wait for others.
void SubscriberSender::acceptSubscription(const ReplyTo& to, const std::string& topicString, int64_t topicId) const {
    sendControlMessage(to, MessageType::SUBSCRIPTION_RESPONSE,
                       apimsg::SubscriptionResponse{{makeResult<apimsg::SubscriptionResult>(topicString, topicId, 0)}});
}

void SubscriberSender::refuseSubscription(const ReplyTo& to, const std::string& topicString, const char* text) const {
    auto result = makeResult<apimsg::SubscriptionResult>(topicString, 0, RESULT_SUBSCRIPTION_FAILURE);
    result.resultCode.resultText = text;
    sendControlMessage(to, MessageType::SUBSCRIPTION_RESPONSE, apimsg::SubscriptionResponse{{result}});
}

// No id means refused: the reply then has id 0 and result 11.
void SubscriberSender::answerResubscription(const ReplyTo& to, const std::string& topicString,
                                            std::optional<int64_t> topicId) const {
    const auto result =
        makeResult<apimsg::ResubscriptionResult>(topicString, topicId.value_or(0), topicId ? 0 : RESULT_REFUSED);
    sendControlMessage(to, MessageType::RESUBSCRIPTION_RESPONSE, apimsg::ResubscriptionResponse{{result}});
}

// The id is sent back even when refused, so a request for an unknown -9 is answered with -9 and
// 11.
void SubscriberSender::answerUnsubscription(const ReplyTo& to, int64_t topicId, bool isAccepted) const {
    apimsg::DesubscriptionResult result;
    result.subscriptionHandle = topicId;
    (void)result.resultCode.result.set(isAccepted ? 0 : RESULT_REFUSED);
    sendControlMessage(to, MessageType::UNSUBSCRIPTION_RESPONSE, apimsg::DesubscriptionResponse{{result}});
}

void SubscriberSender::sendSubscriptionLost(const ConnectionContext& connection, std::span<const int64_t> topicIds,
                                            const char* reason) const {
    apimsg::ResultCode code;
    code.resultText = reason ? reason : "Subscription terminated by publisher";
    code.sourceId = "zrkapi.SubscriberManager";

    // One packet, unless that would be too large to send.
    const size_t maxBytesPerTopic = code.resultText->size() + 64;
    // The limit is per topic because the reason is repeated for each one; the 64 bytes leave room
    // for the rest of an entry. At least one topic is taken even if its reason alone exceeds the
    // limit, or the loop would never advance. Without topics nothing is sent.
    const size_t maxTopics = std::max<size_t>(1, MAX_PAYLOAD_LENGTH / maxBytesPerTopic);
    while (!topicIds.empty()) {
        const auto some = topicIds.first(std::min(topicIds.size(), maxTopics));
        topicIds = topicIds.subspan(some.size());
        apimsg::SubscriptionLost lost;
        lost.subscriptionHandles = lost.subscriptionStreamId = {some.begin(), some.end()};
        // The lists run in parallel, so there must be exactly one result per id.
        lost.result.assign(some.size(), code);
        sendControlMessage({Requester(connection), false}, MessageType::SUBSCRIPTION_LOST, lost);
    }
}

void SubscriberSender::sendTopicList(const ConnectionContext& connection, TopicImpl& controlTopic,
                                     const SubscriberTables::Topics& topics) const {
    const char* typeName = "AvailableTopicListEvent";
    auto topic = topics.rbegin();
    // Runs once even for an empty table, so a new subscriber gets an empty list instead of
    // silence. 2500 topics make three rounds: 1000, 1000 and 500.
    do {
        TopicList list;
        for (; topic != topics.rend() && list.list.size() < MAX_TOPICS_PER_LIST; ++topic) {
            list.list.push_back(entryOf(*topic->second));
        }
        // If a list can't be encoded, the remaining ones aren't sent either.
        if (!broadcastAvailabilityEvent(list, typeName, true, controlTopic, {connection})) return;
        // Changes only the name used in the error log; the event id is the same for all the lists.
        typeName = "TopicAvailableEvent";
    } while (topic != topics.rend());
}

void SubscriberSender::announce(const SubscriberTables::Subscribers& control, std::span<const Ref<TopicImpl>> topics,
                                bool areAvailable) const {
    ZRK_LOG_TO(d_category, DEBUG) << "Notifying topic " << (areAvailable ? "availability" : "unavailability") << " to "
                                  << control.connections.size() << " platforms subscribed to "
                                  << control.topic->stringWithOptions();
    // One list, unless that would be too large to send.
    for (auto topic = topics.begin(); topic != topics.end();) {
        TopicList list;
        // The size is estimated as name plus 8 bytes per topic and checked before adding, so a
        // list can pass half the limit by its last topic. The other half leaves room for that and
        // for the encoding.
        for (size_t numBytes = 0; topic != topics.end() && numBytes < MAX_PAYLOAD_LENGTH / 2;) {
            numBytes += list.list.emplace_back(entryOf(**topic++)).topic.size() + 8;
        }
        // The result is ignored on purpose of the loop: a list that fails doesn't hold back the
        // next.
        broadcastAvailabilityEvent(list, areAvailable ? "TopicAvailableEvent" : "TopicUnavailableEvent", areAvailable,
                                   *control.topic, control.connections);
    }
}

bool SubscriberSender::broadcastAvailabilityEvent(const TopicList& list, const char* typeName, bool areAvailable,
                                                  TopicImpl& controlTopic,
                                                  const SubscriberTables::Connections& connections) const {
    for (const ConnectionContext& connection : connections) {
        ZRK_LOG_TO(d_category, DEBUG) << connection << " <-- topics " << (areAvailable ? "available " : "unavailable ")
                                      << qenat::printed(list);
    }
    // Encoded before the sequence number is taken, so a failure leaves no gap in the stream. The
    // event reads from this buffer, which must therefore outlive it.
    std::stringbuf encoded;
    if (apimsg::PayloadUtil::encodePayload(&encoded, apimsg::Encoding::e_BER, list) != 0) {
        ZRK_LOG_TO(d_category, ERROR) << "BER encoding error for " << typeName << " event";
        return false;
    }
    // The event is built once, with one sequence number for all connections. A negative id is sent
    // as its unsigned 64-bit value, so -2 becomes 2^64 - 2.
    apimsg::SchemaBasedEventFormatter event({.streamId = static_cast<uint64_t>(controlTopic.id),
                                             .eventId = areAvailable ? TOPICS_AVAILABLE : TOPICS_UNAVAILABLE,
                                             .seqno = controlTopic.nextSequenceNumber(),
                                             .publisherId = 0,
                                             .dataSourceId = 0,
                                             .groupId = 0},
                                            apimsg::SchemaBasedEventReader::BER, encoded.view());
    apimsg::SubscriptionDataMsgFormatter payload(d_context.blobBufferFactory.get());
    payload.appendEvent(event.event());
    // Every connection is sent the same blob, so a further subscriber costs a packet but no
    // encoding.
    for (const ConnectionContext& connection : connections) {
        Requester(connection)
            .sendPacket(d_context.platformProxy.get(), MessageType::SUBSCRIPTION_DATA, 0, payload.blob());
    }
    return true;
}

}  // namespace Tarnwell
