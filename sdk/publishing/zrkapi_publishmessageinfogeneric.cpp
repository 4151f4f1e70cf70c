#include "zrkapi_publishmessageinfogeneric.h"

#include "qensb_memoutstreambuf.h"
#include "qutber_berencoder.h"

namespace Tarnwell {

PublishMessageInfoGeneric::PublishMessageInfoGeneric(std::shared_ptr<FieldImpl> root, Metadata&& given)
    : MessageBuilder(std::move(given)), d_root(std::move(root)) {}

int PublishMessageInfoGeneric::noteChange(int rc) {
    if (rc == 0) d_hasChanged = true;
    return rc;
}

int PublishMessageInfoGeneric::makeElement(FieldImpl** result, Name name) {
    bool hasExisted = false;
    if (int rc = top().getOrMakeElement(result, name, &hasExisted)) return rc;
    if (!hasExisted) return noteChange(0);
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Name '%s' already set in current element.", name.string().c_str());
}

int PublishMessageInfoGeneric::setValue(Name name, Value value) {
    if (!std::holds_alternative<std::monostate>(value)) return noteChange(top().setElement(name, std::move(value)));
    FieldImpl* null = nullptr;
    return makeElement(&null, name);
}

int PublishMessageInfoGeneric::appendValue(Value value) {
    return noteChange(top().setValue(std::move(value), ZRKAPI_ELEMENT_INDEX_END));
}

// Calls make(&element) once the stack has room for it: an element that is made can't be taken back.
template <class Make>
int PublishMessageInfoGeneric::push(Make make) {
    d_stack.reserve(d_stack.size() + 1);
    FieldImpl* element = nullptr;
    if (int rc = make(&element)) return rc;
    d_stack.push_back(element);
    return 0;
}

int PublishMessageInfoGeneric::pushElement(Name name) {
    return push([&](FieldImpl** element) { return makeElement(element, name); });
}

int PublishMessageInfoGeneric::appendElement() {
    return push([&](FieldImpl** element) { return noteChange(top().appendElement(element)); });
}

int PublishMessageInfoGeneric::popElement() {
    if (d_stack.empty()) return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Empty element stack");
    d_stack.pop_back();
    return 0;
}

bool PublishMessageInfoGeneric::prepare() {
    qormt::LockGuard guard(d_mutex);
    if (!d_hasChanged && !d_isHandedOut) return true;
    qensb::MemOutStreamBuf ber(256);
    if (qutber::BerEncoder({.datetimeFractionalSecondPrecision = 6}).encode(&ber, *d_root) != 0) {
        d_event.reset();
        return false;
    }
    apimsg::SubscriptionDataEventHeader header;
    fillHeader(&header);
    auto event =
        std::make_unique<apimsg::SchemaBasedEventFormatter>(header, apimsg::SchemaBasedEventReader::BER, ber.view());
    // Another thread may be copying the bytes of an event that hasn't changed.
    if (!d_event || d_event->body() != event->body()) d_event = std::move(event);
    d_hasChanged = false;
    return true;
}

std::string_view PublishMessageInfoGeneric::encode(int eventId, int sequenceNumber) {
    qormt::LockGuard guard(d_mutex);
    return d_event ? finish(d_event.get(), eventId, sequenceNumber) : std::string_view();
}

}  // namespace Tarnwell
