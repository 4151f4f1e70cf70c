#include "zrkapi_messageimpl.h"

#include <cstdlib>

#include "qorim_printer.h"
#include "zrkapi_export.h"
#include "zrkapi_print.h"

namespace Tarnwell {

void MessageImpl::addCorrelationId(const OwnedCorrelationId& id) {
    if (d_firstId) {
        d_otherIds.emplace_back(id);
    } else {
        d_firstId.emplace(id);
    }
}

void MessageImpl::setCorrelationId(const OwnedCorrelationId& id) {
    d_firstId = id;  // first, as the id may be one of the others
    d_otherIds.clear();
}

void MessageImpl::print(std::ostream& stream, int level, int spacesPerLevel) const {
    if (fragmentType != ZRKAPI_FRAGMENT_NONE) {
        const char* const fragment = fragmentType == ZRKAPI_FRAGMENT_START ? "START"
                                     : fragmentType == ZRKAPI_FRAGMENT_END ? "END"
                                                                           : "INTERMEDIATE";
        qorim::writeBlanks(stream, level * std::abs(int64_t{spacesPerLevel}));
        stream << "'fragmentType'='Message::FRAGMENT_" << fragment << "'\n";
    }
    if (elements) elements->print(stream, level, spacesPerLevel);
}

namespace {

int checkMessage(const zrkapi_Message* message) { return nonNull({{message, "Invalid Message handle"}}); }

MessageImpl& impl(zrkapi_Message* message) { return *static_cast<MessageImpl*>(message); }

}  // namespace
}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_Name* zrkapi_Message_messageType(zrkapi_Message* message) { return get(message, &MessageImpl::type); }

const char* zrkapi_Message_typeString(zrkapi_Message* message) {
    return zrkapi_Name_string(zrkapi_Message_messageType(message));
}

const char* zrkapi_Message_topicName(zrkapi_Message*) { return ""; }

int zrkapi_Message_numCorrelationIds(zrkapi_Message* message) {
    return int(get(message, &MessageImpl::numCorrelationIds));
}

zrkapi_CorrelationId zrkapi_Message_correlationId(zrkapi_Message* message, size_t index) {
    if (index >= get(message, &MessageImpl::numCorrelationIds)) return {};
    return impl(message).correlationId(index);
}

zrkapi_Service* zrkapi_Message_service(zrkapi_Message* message) {
    return message ? impl(message).service.get() : nullptr;
}

zrkapi_Element* zrkapi_Message_elements(zrkapi_Message* message) {
    return message ? impl(message).elements.get() : nullptr;
}

const void* zrkapi_Message_privateData(zrkapi_Message* message, size_t* size) {
    if (!message) return nullptr;
    const std::span<const char> data = impl(message).privateData;
    if (size) *size = data.size();
    return data.data();
}

int zrkapi_Message_addRef(zrkapi_Message* message) {
    if (int rc = checkMessage(message)) return rc;
    message->addRef();
    return 0;
}

int zrkapi_Message_release(zrkapi_Message* message) {
    if (message) message->release();
    return 0;
}

int zrkapi_Message_fragmentType(zrkapi_Message* message) {
    if (int rc = checkMessage(message)) return rc;
    return impl(message).fragmentType;
}

int zrkapi_Message_recapType(zrkapi_Message* message) {
    if (int rc = checkMessage(message)) return rc;
    return impl(message).recapType;
}

int zrkapi_Message_timeReceived(zrkapi_Message* message, zrkapi_TimePoint* time) {
    if (int rc = checkMessage(message)) return rc;
    if (int rc = nonNull({{time, "Null time point"}})) return rc;
    if (!impl(message).timeReceived) return 1;
    *time = *impl(message).timeReceived;
    return 0;
}

int zrkapi_Message_print(zrkapi_Message* message, zrkapi_StreamWriter writer, void* stream, int level,
                         int spacesPerLevel) {
    if (int rc = checkMessage(message)) return rc;
    return printTo(writer, stream, [&](std::ostream& text) { impl(message).print(text, level, spacesPerLevel); });
}
