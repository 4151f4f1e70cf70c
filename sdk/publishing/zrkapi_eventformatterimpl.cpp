/*
 * Lets an application fill an event through C functions that check the handle, find the name and
 * pass the call on to the formatter or to the message appended last. An append has to succeed
 * before values can be set, and the message it yields stays the target until the next successful
 * append. Values take one of two ways: straight into a flat message when type and name allow it,
 * or else through a general conversion that also reports what is wrong. The shortcuts report
 * nothing themselves; whatever they can't do falls through to the general way.
 */
#include "zrkapi_eventformatterimpl.h"

#include "qutl_log.h"
#include "zrkapi_export.h"
#include "zrkapi_publisheventimpl.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.EventFormatterImpl");

// Writes the text to the log as well as to the last error, and returns the code so that callers
// can return it in turn.
[[gnu::cold]] int warnAndFail(int code, const char* text) {
    ZRK_LOG(WARN) << text;
    return fail(code, "%s", text);
}

// A dynamic_cast would take longer than all that is done for a tick's event.
template <class Final, class Base>
Final* ifExactly(Base* object) {
    // Matches the exact class only: an object of a class derived from Final gives null. The object
    // itself must not be null, since typeid of a dereferenced null pointer throws.
    return typeid(*object) == typeid(Final) ? static_cast<Final*>(object) : nullptr;
}

// Tries the exact class of tick events first and pays for a dynamic_cast only when that fails. The
// result is null for an event that can't be published, such as a response.
PublishEventImpl* asPublishEvent(EventImpl* event) {
    PublishEventImpl* const ticks = ifExactly<TickPublishEvent>(event);
    return ticks ? ticks : dynamic_cast<PublishEventImpl*>(event);
}

}  // namespace

// The second member reads d_event rather than the parameter, which has been moved from by then.
// This relies on d_event being declared before d_publishEvent.
EventFormatterImpl::EventFormatterImpl(Ref<EventImpl> event)
    : d_event(std::move(event)), d_publishEvent(asPublishEvent(d_event.get())) {}

// Keeps d_flatMessage in step with d_message, so each append to a publish event has to return
// through here. Without it, setValue would go on writing into the flat message before. After a
// failure both pointers stay as they were.
int EventFormatterImpl::noteAppended(int rc) {
    if (rc == 0) d_flatMessage = ifExactly<PublishMessageInfoFlat>(d_message);
    return rc;
}

// The kind of event is checked before the nesting. A depth above 1 means that an element was
// pushed and not popped again; a flat message never counts as open, and neither does an event
// without messages.
int EventFormatterImpl::checkCanPublish() const {
    if (!d_publishEvent) {
        return warnAndFail(ZRKAPI_ERROR_UNKNOWN, "Attempted to append a message to non-publishing event");
    }
    if (isInsideMessage()) {
        return warnAndFail(ZRKAPI_ERROR_ILLEGAL_STATE,
                           "Attempted to append a message with non-empty stack from previous message");
    }
    return 0;
}

int EventFormatterImpl::appendMessage(zrkapi_Topic* topic, Name type, std::optional<int> sequenceNumber) {
    if (int rc = checkCanPublish()) return rc;
    return noteAppended(d_publishEvent->appendMessage(&d_message, topic, type, sequenceNumber));
}

// Takes the recap by value because a topic found by its id is filled in before the recap is passed
// on.
int EventFormatterImpl::appendRecapMessage(PublishEventImpl::Recap recap) {
    // Holds the found topic until the append below is done, since recap.topic is a plain pointer.
    Ref<zrkapi_Topic> requested;
    if (recap.id) {
        // The id is resolved before checkCanPublish(), so an event that can't be published gives
        // ILLEGAL_ARG when an id is passed, and UNKNOWN when only a topic is.
        if (d_publishEvent) {
            requested = d_publishEvent->findRecapTopic(*recap.id);
        } else {
            ZRK_LOG(WARN) << "Couldn't find pending recap request map for service: ";
        }
        if (!requested) {
            return fail(ZRKAPI_ERROR_ILLEGAL_ARG,
                        "The provided correlationId doesn't correspond to a recap request on this service");
        }
        // The comparison is by address: another topic object is refused, even one with equal
        // contents.
        if (recap.topic && recap.topic != requested.get()) {
            return fail(ZRKAPI_ERROR_ILLEGAL_ARG,
                        "User-provided topic doesn't match the topic referenced in the correlationId");
        }
        recap.topic = requested.get();
    }
    if (int rc = checkCanPublish()) return rc;
    return noteAppended(d_publishEvent->appendRecapMessage(&d_message, recap));
}

int EventFormatterImpl::appendResponse(Name type) {
    // The cast is made on each call, as the constructor remembers only whether the event can be
    // published.
    auto* const responseEvent = dynamic_cast<OutResponseEventImpl*>(d_event.get());
    if (!responseEvent) {
        return warnAndFail(ZRKAPI_ERROR_UNKNOWN, "Attempted to append response message to non-response event");
    }
    if (isInsideMessage()) {
        return warnAndFail(ZRKAPI_ERROR_ILLEGAL_STATE, "Attempted to append a message with non-empty stack");
    }
    return responseEvent->appendMessage(&d_message, type);
}

namespace {

// Valid for handles that zrkapi_EventFormatter_create() made. It doesn't test for null, so callers
// have to do that first.
EventFormatterImpl& impl(zrkapi_EventFormatter* formatter) { return *static_cast<EventFormatterImpl*>(formatter); }

int checkFormatter(const zrkapi_EventFormatter* formatter) { return nonNull({{formatter, "Null EventFormatter"}}); }

// Unlike in Name::findName(), the text decides when both are given.
Name findByTextOrHandle(const char* nameString, zrkapi_Name* name) {
    return nameString ? Name::findName(nameString) : Name(name);
}

// The name of an element or type that a schema may know: it then exists already.
int findByTextOrHandle(Name* result, const char* nameString, zrkapi_Name* name) {
    *result = findByTextOrHandle(nameString, name);
    // An empty name has two causes. Without a text no handle was given either, which is
    // ILLEGAL_ARG; with a text, no such name exists yet, so no schema can have an element called
    // that, which is ITEM_NOT_FOUND.
    if (*result) return 0;
    if (!nameString) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Both typeString and typeName are null");
    return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Sub-element '%s' does not exist.", nameString);
}

// Calls change(PublishMessageInfo&) for the message that was appended last.
template <class Change>
int changeMessage(zrkapi_EventFormatter* formatter, Change change) {
    if (int rc = checkFormatter(formatter)) return rc;
    return exported([&]() -> int {
        // Before the first successful append there is no message to change, and the call ends in
        // ILLEGAL_STATE.
        if (PublishMessageInfo* const message = impl(formatter).message()) return change(*message);
        return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Empty element stack");
    });
}

// The same for an element of that name: change(PublishMessageInfo&, Name).
template <class Change>
int changeElement(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name, Change change) {
    if (int rc = checkFormatter(formatter)) return rc;
    return exported([&] {
        Name found;
        // The name is resolved before the message is looked for: an unknown text gives
        // ITEM_NOT_FOUND even when nothing has been appended yet.
        if (int rc = findByTextOrHandle(&found, nameString, name)) return rc;
        return changeMessage(formatter, [&](PublishMessageInfo& message) { return change(message, found); });
    });
}

// ---- setValue begins with what most calls come to, and leaves the others to findAndSet, and that to convertAndSet.

template <class T>
[[gnu::noinline]] int convertAndSet(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                    T value) {
    // The last resort for setValue, and the place where its errors come from: formatter, name,
    // message and value are checked in that order, and a value that checkValue() refuses is never
    // converted.
    return changeElement(formatter, nameString, name, [&](PublishMessageInfo& message, Name found) {
        if (int rc = checkValue(value)) return rc;
        return message.setValue(found, makeValue(value));
    });
}

template <class T>
[[gnu::noinline]] int findAndSet(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                 T value) noexcept {
    // Tries the flat message once more, now with a name that may be a text and a value that may be
    // a pointer. A null formatter isn't reported here but passed on, so that convertAndSet() sets
    // the error.
    return exported([&] {
        PublishMessageInfoFlat* const flat = formatter ? impl(formatter).flatMessage() : nullptr;
        // trySetPlain() must have written nothing when it returns false, because the same value is
        // then set again by convertAndSet(). It may also be given an empty name here, when the
        // text is unknown.
        if (flat && checkValue(value) == 0 && flat->trySetPlain(findByTextOrHandle(nameString, name), value)) return 0;
        return convertAndSet(formatter, nameString, name, value);
    });
}

// Flattened, so that setting a number calls nothing, and has no registers to save.
template <class T>
[[gnu::flatten]] int setValue(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name, T value) {
    // Chosen at compile time: a type whose PLAIN_DATATYPE is 0 can't take the shortcut, so trying
    // the flat message would be wasted.
    if constexpr (FlatSchemaEncoderUtil::PLAIN_DATATYPE<T> == 0) {
        return convertAndSet(formatter, nameString, name, value);
    } else if constexpr (std::is_pointer_v<T>) {
        // Pointers skip the inlined attempt, since findAndSet() calls checkValue() before it uses
        // them.
        return findAndSet(formatter, nameString, name, value);
    } else {
        // The quickest way needs a name handle, as a text would first have to be looked up, and a
        // message with room for the value: 4 bytes for an int, 8 for a double. This attempt runs
        // outside exported(), so anything out of the ordinary is left to findAndSet(), which
        // repeats it inside.
        PublishMessageInfoFlat* const flat = formatter && !nameString ? impl(formatter).flatMessage() : nullptr;
        if (flat && flat->hasOrdinaryRoomFor(sizeof value) && flat->trySetPlain(Name(name), value)) return 0;
        return findAndSet(formatter, nameString, name, value);
    }
}

template <class T>
int appendValue(zrkapi_EventFormatter* formatter, T value) {
    // There is no name to find and no shortcut for flat messages: each value is converted and
    // handed to the message, which decides whether it can be appended.
    return changeMessage(formatter, [&](PublishMessageInfo& message) {
        if (int rc = checkValue(value)) return rc;
        return message.appendValue(makeValue(value));
    });
}

int appendMessage(zrkapi_EventFormatter* formatter, const char* typeString, zrkapi_Name* typeName, zrkapi_Topic* topic,
                  std::optional<int> sequenceNumber) {
    // The topic is required here, unlike for a recap, where an id can stand in for it.
    if (int rc = nonNull({{formatter, "Null EventFormatter"}, {topic, "Null Topic"}})) return rc;
    return exported([&] {
        Name type;
        if (int rc = findByTextOrHandle(&type, typeString, typeName)) return rc;
        return impl(formatter).appendMessage(topic, type, sequenceNumber);
    });
}

int appendRecap(zrkapi_EventFormatter* formatter, const char* typeString, zrkapi_Name* typeName,
                PublishEventImpl::Recap recap) {
    if (int rc = checkFormatter(formatter)) return rc;
    // One of the two is enough: appendRecapMessage() finds the topic from the id. With neither
    // there is nothing to find it by.
    if (!recap.topic && !recap.id) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Both topic and correlationId cannot be null");
    }
    return exported([&] {
        // The type is optional. Without one recap.type stays the empty name that the caller put
        // there; but a type that is given and can't be found is an error, not a reason to go on
        // without it.
        if (typeString || typeName) {
            if (int rc = findByTextOrHandle(&recap.type, typeString, typeName)) return rc;
        }
        return impl(formatter).appendRecapMessage(recap);
    });
}

}  // namespace
}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_EventFormatter* zrkapi_EventFormatter_create(zrkapi_Event* event) {
    if (!event) return nullptr;
    // The formatter holds a reference to the event for as long as it lives. The detached reference
    // to the formatter is the caller's, and zrkapi_EventFormatter_destroy() gives it back.
    return exported([&]() -> zrkapi_EventFormatter* {
        return make<EventFormatterImpl>(Ref<EventImpl>(static_cast<EventImpl*>(event))).detach();
    });
}

void zrkapi_EventFormatter_destroy(zrkapi_EventFormatter* formatter) {
    if (formatter) formatter->release();
}

int zrkapi_EventFormatter_appendMessage(zrkapi_EventFormatter* formatter, const char* typeString, zrkapi_Name* typeName,
                                        zrkapi_Topic* topic) {
    // nullopt says that no sequence number was given. No int could say so, since each one, 0
    // included, is passed on as a number by the Seq variant.
    return appendMessage(formatter, typeString, typeName, topic, std::nullopt);
}

int zrkapi_EventFormatter_appendMessageSeq(zrkapi_EventFormatter* formatter, const char* typeString,
                                           zrkapi_Name* typeName, zrkapi_Topic* topic, int sequenceNumber) {
    return appendMessage(formatter, typeString, typeName, topic, sequenceNumber);
}

int zrkapi_EventFormatter_appendRecapMessage(zrkapi_EventFormatter* formatter, zrkapi_Topic* topic,
                                             const zrkapi_CorrelationId* id) {
    // Without a type the names are both null, so appendRecap() leaves the type empty; the message
    // is marked as not being a fragment.
    return appendRecap(formatter, nullptr, nullptr, {topic, id, Name(), ZRKAPI_FRAGMENT_NONE, std::nullopt});
}

int zrkapi_EventFormatter_appendRecapMessageSeq(zrkapi_EventFormatter* formatter, zrkapi_Topic* topic,
                                                const zrkapi_CorrelationId* id, int sequenceNumber) {
    return appendRecap(formatter, nullptr, nullptr, {topic, id, Name(), ZRKAPI_FRAGMENT_NONE, sequenceNumber});
}

int zrkapi_EventFormatter_appendFragmentedRecapMessage(zrkapi_EventFormatter* formatter, const char* typeString,
                                                       zrkapi_Name* typeName, zrkapi_Topic* topic,
                                                       const zrkapi_CorrelationId* id, int fragmentType) {
    return appendRecap(formatter, typeString, typeName, {topic, id, Name(), fragmentType, std::nullopt});
}

int zrkapi_EventFormatter_appendFragmentedRecapMessageSeq(zrkapi_EventFormatter* formatter, const char* typeString,
                                                          zrkapi_Name* typeName, zrkapi_Topic* topic, int fragmentType,
                                                          int sequenceNumber) {
    // This variant takes no id, so a null topic is refused by appendRecap().
    return appendRecap(formatter, typeString, typeName, {topic, nullptr, Name(), fragmentType, sequenceNumber});
}

int zrkapi_EventFormatter_appendResponse(zrkapi_EventFormatter* formatter, const char* typeString,
                                         zrkapi_Name* typeName) {
    if (int rc = checkFormatter(formatter)) return rc;
    return exported([&] {
        Name type;
        // Unlike a recap, a response must name its type: with both null this fails with
        // ILLEGAL_ARG.
        if (int rc = findByTextOrHandle(&type, typeString, typeName)) return rc;
        return impl(formatter).appendResponse(type);
    });
}

int zrkapi_EventFormatter_setValueBool(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                       int value) {
    // The comparison turns the int into a bool, which selects setValue<bool>. Passing value itself
    // would set an int32, so that 2 would arrive as 2 and not as true.
    return setValue(formatter, nameString, name, value != 0);
}

int zrkapi_EventFormatter_setValueChar(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                       char value) {
    return setValue(formatter, nameString, name, value);
}

int zrkapi_EventFormatter_setValueInt32(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                        int value) {
    return setValue(formatter, nameString, name, value);
}

int zrkapi_EventFormatter_setValueInt64(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                        long long value) {
    return setValue(formatter, nameString, name, value);
}

int zrkapi_EventFormatter_setValueFloat32(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                          float value) {
    return setValue(formatter, nameString, name, value);
}

int zrkapi_EventFormatter_setValueFloat64(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                          double value) {
    return setValue(formatter, nameString, name, value);
}

int zrkapi_EventFormatter_setValueDatetime(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                           const zrkapi_Datetime* value) {
    return setValue(formatter, nameString, name, value);
}

int zrkapi_EventFormatter_setValueHighPrecisionDatetime(zrkapi_EventFormatter* formatter, const char* nameString,
                                                        zrkapi_Name* name, const zrkapi_HighPrecisionDatetime* value) {
    return setValue(formatter, nameString, name, value);
}

int zrkapi_EventFormatter_setValueString(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                         const char* value) {
    return setValue(formatter, nameString, name, value);
}

int zrkapi_EventFormatter_setValueFromName(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name,
                                           zrkapi_Name* value) {
    return setValue(formatter, nameString, name, value);
}

int zrkapi_EventFormatter_setValueNull(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name) {
    // monostate stands for null, so that a null passes through the same steps as any other value.
    return setValue(formatter, nameString, name, std::monostate());
}

int zrkapi_EventFormatter_pushElement(zrkapi_EventFormatter* formatter, const char* nameString, zrkapi_Name* name) {
    // What is pushed has to be popped before the next message: in a message that isn't flat, a
    // depth above 1 makes the next append fail.
    return changeElement(formatter, nameString, name,
                         [](PublishMessageInfo& message, Name found) { return message.pushElement(found); });
}

int zrkapi_EventFormatter_popElement(zrkapi_EventFormatter* formatter) {
    return changeMessage(formatter, [](PublishMessageInfo& message) { return message.popElement(); });
}

int zrkapi_EventFormatter_appendValueBool(zrkapi_EventFormatter* formatter, int value) {
    // As in setValueBool, the comparison makes this a bool rather than an int32.
    return appendValue(formatter, value != 0);
}

int zrkapi_EventFormatter_appendValueChar(zrkapi_EventFormatter* formatter, char value) {
    return appendValue(formatter, value);
}

int zrkapi_EventFormatter_appendValueInt32(zrkapi_EventFormatter* formatter, int value) {
    return appendValue(formatter, value);
}

int zrkapi_EventFormatter_appendValueInt64(zrkapi_EventFormatter* formatter, long long value) {
    return appendValue(formatter, value);
}

int zrkapi_EventFormatter_appendValueFloat32(zrkapi_EventFormatter* formatter, float value) {
    return appendValue(formatter, value);
}

int zrkapi_EventFormatter_appendValueFloat64(zrkapi_EventFormatter* formatter, double value) {
    return appendValue(formatter, value);
}

int zrkapi_EventFormatter_appendValueDatetime(zrkapi_EventFormatter* formatter, const zrkapi_Datetime* value) {
    return appendValue(formatter, value);
}

int zrkapi_EventFormatter_appendValueHighPrecisionDatetime(zrkapi_EventFormatter* formatter,
                                                           const zrkapi_HighPrecisionDatetime* value) {
    return appendValue(formatter, value);
}

int zrkapi_EventFormatter_appendValueString(zrkapi_EventFormatter* formatter, const char* value) {
    return appendValue(formatter, value);
}

int zrkapi_EventFormatter_appendValueFromName(zrkapi_EventFormatter* formatter, zrkapi_Name* value) {
    return appendValue(formatter, value);
}

int zrkapi_EventFormatter_appendElement(zrkapi_EventFormatter* formatter) {
    return changeMessage(formatter, [](PublishMessageInfo& message) { return message.appendElement(); });
}
