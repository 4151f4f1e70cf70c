#include "zrkapi_sessionutil.h"

#include <cstdlib>

#include "qutl_log.h"
#include "zrkapi_labelutil.h"

namespace Tarnwell {

namespace {

int readDeadPeerTimeout() {
    ZRK_LOG_CATEGORY("SessionUtil::getDeadPeerTimeout");
    const char* const text = std::getenv("ZRKAPI_DEAD_PEER_TIMEOUT");
    if (!text) return 0;
    ZRK_LOG(INFO) << "Environment variable ZRKAPI_DEAD_PEER_TIMEOUT = " << text;
    const int seconds = static_cast<int>(std::strtoll(text, nullptr, 10));
    if (seconds >= 0) return seconds;
    ZRK_LOG(WARN) << "Property ZRKAPI_DEAD_PEER_TIMEOUT cannnot be parsed into positive integer.";
    return 0;
}

constexpr int CODEC_FAILURE = 4;

std::string idText(const zrkapi_CorrelationId& id) { return "Correlation ID: " + CorrelationIdUtil::print(id); }

void appendEntry(std::string* record, const zrkapi_CorrelationId& id, const std::string* topic,
                 const IElement* elements) {
    record->append(idText(id)).push_back('\n');
    if (topic) record->append(*topic).push_back('\n');
    if (elements) qutl::appendPrinted(record, [&](std::ostream& stream) { elements->print(stream, 0, 4); });
}

void appendEntry(std::string* record, const MessageImpl& message, bool withTopic) {
    appendEntry(record, message.numCorrelationIds() ? message.correlationId(0) : OwnedCorrelationId(),
                withTopic ? message.topic.get() : nullptr, message.elements.get());
}

template <class Compose>
void logSecurely(const ServiceImpl& service, Compose compose) {
    if (!service.secureLogger) return;
    std::string record;
    compose(&record);
    service.secureLogger->log(qutl::Severity::INFO, record.c_str());
}

}  // namespace

int SessionUtil::getDeadPeerTimeout() {
    static const int seconds = readDeadPeerTimeout();
    return seconds;
}

int SessionUtil::logFailure(const qutber::BerEncoder& encoder, int rc) {
    ZRK_LOG_CATEGORY("zrkapi.encode");
    ZRK_LOG(INFO) << (LogMessage() << "BER encoding failed, loggedMessages: " << encoder.loggedMessages())
                         .addAttribute(LabelUtil::resultCodeLabel(rc));
    return CODEC_FAILURE;
}

int SessionUtil::logFailure(const qutber::BerDecoder& decoder, int rc) {
    ZRK_LOG_CATEGORY("zrkapi.decode");
    ZRK_LOG(INFO) << (LogMessage() << "BER decoding failed, loggedMessages: " << decoder.loggedMessages())
                         .addAttribute(LabelUtil::resultCodeLabel(rc));
    return CODEC_FAILURE;
}

void SessionUtil::logCorrelationIds(const ServiceImpl& service, EventImpl& event) {
    logSecurely(service, [&](std::string* record) {
        const Ref<MessageIteratorImpl> messages = event.createMessageIterator();
        while (zrkapi_Message* const message = messages ? messages->next() : nullptr) {
            appendEntry(record, *static_cast<MessageImpl*>(message), false);
        }
    });
}

void SessionUtil::logCorrelationId(const RequestImpl& request, const zrkapi_CorrelationId& id) {
    logSecurely(*request.service(),
                [&](std::string* record) { appendEntry(record, id, nullptr, &request.elements()); });
}

void SessionUtil::logHeldCorrelationId(const ServiceImpl& service, const MessageImpl& message, bool withTopic) {
    logSecurely(service, [&](std::string* record) { appendEntry(record, message, withTopic); });
}

void SessionUtil::logCancellation(const ServiceImpl& service, const zrkapi_CorrelationId& id) {
    logSecurely(service, [&](std::string* record) { *record = idText(id) + " request canceled"; });
}

}  // namespace Tarnwell
