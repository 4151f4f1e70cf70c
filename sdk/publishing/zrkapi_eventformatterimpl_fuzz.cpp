// Makes any sequence of formatter calls on an event of any kind. A refused call must leave the messages as they were,
// and what is encoded must decode to the values that were accepted.
#include "qensb_memoutstreambuf.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "zrkapi_outresponseeventimpl.h"
#include "zrkapi_testpublisher.h"
#include "zrkapi_valueconversion.h"

using namespace Tarnwell;

namespace {

// The fuzzer's bytes index these tables modulo their length, so every byte is valid. One byte
// picks both type and name: 7 gives the name "date" and, as 7 % 6 is 1, the type "Book".
constexpr const char* types[] = {"Flat", "Book", "Books", "Levels", "Search", "Recap"};
constexpr const char* names[] = {"bool",  "char",   "int32", "int64",  "float32", "float64", "text",
                                 "date",  "time",   "side",  "moment", "lot",     "bytes",   "TOPIC",
                                 "sizes", "levels", "size",  "other",  "origin",  "search"};
constexpr const char* texts[] = {
    "", "y", "12", "1.5", "SELL", "2023-02-28", "2023-02-28T01:02:03", "1969-01-01T00:00:00"};

void require(bool isTrue) {
    // abort() ends the process, which the fuzzer reports as a crash. Unlike assert, it also works
    // in builds that define NDEBUG.
    if (!isTrue) std::abort();
}

// Dates and times lose parts on their way, and have tests of their own.
void requireValues(const FieldImpl& decoded, const FieldImpl& accepted) {
    // Walks the accepted tree and looks up each element by name in the decoded one, so extra
    // elements in the decoded tree go unnoticed.
    IElement *given = nullptr, *found = nullptr;
    for (size_t i = 0; i < accepted.numElements(); ++i) {
        require(accepted.getElementAt(&given, i) == 0);
        found = decoded.findElement(given->name());
        if (found) requireValues(static_cast<FieldImpl&>(*found), static_cast<FieldImpl&>(*given));
        // An element may be missing after decoding only if it had no values, is complex, or is a
        // datetime; any other loss is a failure.
        require(found || given->numValues() == 0 || given->isComplex() ||
                given->datatype() == ZRKAPI_DATATYPE_DATETIME);
    }
    // A complex element has been compared through its children above, and has no values of its own
    // to compare.
    if (accepted.isComplex()) return;
    require(decoded.numValues() == accepted.numValues());
    for (size_t i = 0; i < accepted.numValues(); ++i) {
        if (DataTypeUtil::isComplex(accepted.datatype())) {
            require(accepted.getValueAsElement(&given, i) == 0 && decoded.getValueAsElement(&found, i) == 0);
            requireValues(static_cast<FieldImpl&>(*found), static_cast<FieldImpl&>(*given));
        } else if (!std::holds_alternative<zrkapi_HighPrecisionDatetime>(accepted.valueAt(i))) {
            // Values are compared as text, so that the same number held in another type still
            // counts as equal.
            ValueConversion::Buffer one, other;
            require(std::string_view(ValueConversion::toText(decoded.valueAt(i), one).data()) ==
                    ValueConversion::toText(accepted.valueAt(i), other).data());
        }
    }
}

void requireValuesInBer(std::string_view ber, const FieldImpl& accepted) {
    // Decodes against the definition of the accepted tree, so both sides know the same elements.
    FieldImpl decoded(accepted.definition());
    qensb::FixedMemInStreamBuf stream(ber.data(), static_cast<std::streamsize>(ber.size()));
    require(qutber::BerDecoder().decode(&stream, &decoded) == 0);
    requireValues(decoded, accepted);
}

void requireTreeTravels(const FieldImpl& tree) {
    qensb::MemOutStreamBuf ber;
    // A tree that the encoder refuses is no failure; only what was encoded has to decode
    // correctly.
    if (qutber::BerEncoder().encode(&ber, tree) == 0) requireValuesInBer(ber.view(), tree);
}

class Run {
public:
    // Event and topic are made for the same service. Kind 0 modulo 3 gives a publish event for
    // ticks, 1 one for contributions, and 2 a response event, again on the ticks service.
    explicit Run(int kind) : d_event(makeEvent(kind)), d_topic(makeTestTopic(service(kind))) {}

    void call(int what, int name, int number) {
        // The contents are read before each call, as it isn't known yet whether it will be
        // refused. Accepted calls are checked later, by checkLastMessage().
        const std::vector<std::string> before = d_event.read();
        if (change(what, name, number) != 0) require(d_event.read() == before);
    }

    void checkLastMessage() const {
        // Each kind of event keeps its content elsewhere, so the cast decides where the tree comes
        // from. A response or contribution without a message yet has nothing to check.
        if (const auto* const response = dynamic_cast<ServiceResponseEvent*>(d_event.event.get())) {
            if (response->message()) requireTreeTravels(static_cast<FieldImpl&>(*response->message()->elements));
        } else if (const auto* const contribution = dynamic_cast<ContributionPublishEvent*>(d_event.event.get())) {
            if (const auto request = contribution->copyRequest()) requireTreeTravels(request->root());
        } else if (d_flatValues) {
            // A flat message has no tree to compare with, so the values that note() collected take
            // that part.
            requireValues(*lastRoot(), *d_flatValues);
        } else if (const std::string bytes = d_event.read().empty() ? "" : d_event.encode(); !bytes.empty()) {
            // An event without messages gives no bytes and is passed over. That also protects
            // lastRoot(), which needs at least one message.
            require(apimsg::SubscriptionDataEvent::validateEventSize(bytes) == 0);
            const apimsg::SchemaBasedEventReader reader{apimsg::SubscriptionDataEvent(bytes.data())};
            requireValuesInBer(reader.schemaPart(), *lastRoot());
        }
    }

private:
    static const Ref<ServiceImpl>& service(int kind) {
        // Made once and shared by all runs in the process.
        static const Ref<ServiceImpl> ticks = makeTestService("//test/ticks"),
                                      contrib = makeTestService("//test/contrib");
        return kind % 3 == 1 ? contrib : ticks;
    }
    static Ref<EventImpl> makeEvent(int kind) {
        if (kind % 3 == 2) return make<ServiceResponseEvent>(service(kind), OwnedCorrelationId());
        return ServicePublishEvent::create(service(kind), false);
    }
    std::shared_ptr<FieldImpl> lastRoot() const {
        // The casts are unchecked: the event must be a publish event with at least one message.
        return static_cast<MessageBuilder&>(*static_cast<PublishEventImpl&>(*d_event.event).messages().back())
            .rootElement();
    }

    int change(int what, int index, int number) {
        const char* const name = names[index % std::size(names)];
        const char* const type = types[index % std::size(types)];
        const char* const text = texts[number % std::size(texts)];
        // The first three calls append a message, after which the current one is no longer the
        // last. This is the final chance to check it.
        if (what % 16 < 3) checkLastMessage();
        switch (what % 16) {
            case 0:
                return begin(zrkapi_EventFormatter_appendMessage(d_event, type, nullptr, d_topic.get()));
            case 1:
                return begin(zrkapi_EventFormatter_appendFragmentedRecapMessage(d_event, type, nullptr, d_topic.get(),
                                                                                nullptr, number));
            case 2:
                // Passes the type as a handle, where the other appends pass a text.
                return zrkapi_EventFormatter_appendResponse(d_event, nullptr, Name(type));
            case 3:
                return note(zrkapi_EventFormatter_setValueBool(d_event, name, nullptr, number), name, number != 0);
            case 4:
                return note(zrkapi_EventFormatter_setValueChar(d_event, name, nullptr, char(number)), name,
                            char(number));
            case 5:
                return note(zrkapi_EventFormatter_setValueInt32(d_event, name, nullptr, number), name, number);
            case 6:
                // The factor takes the numbers beyond an int32: 21 gives 2100000000, which fits,
                // and 22 gives 2200000000, which doesn't.
                return note(zrkapi_EventFormatter_setValueFloat64(d_event, name, nullptr, number * 1e8), name,
                            number * 1e8);
            case 7:
                return note(zrkapi_EventFormatter_setValueString(d_event, name, nullptr, text), name,
                            std::string(text));
            case 8: {
                // Up to 255 * 7 = 1785 letters, so that long strings are tried as well as short
                // ones.
                const std::string letters(number * size_t{7}, 'a');
                return note(zrkapi_EventFormatter_setValueString(d_event, name, nullptr, letters.c_str()), name,
                            letters);
            }
            case 9:
                return zrkapi_EventFormatter_setValueNull(d_event, name, nullptr);
            case 10:
                return zrkapi_EventFormatter_pushElement(d_event, name, nullptr);
            case 11:
                return zrkapi_EventFormatter_appendElement(d_event);
            case 12:
                return zrkapi_EventFormatter_appendValueInt32(d_event, number);
            case 13:
                return zrkapi_EventFormatter_appendValueString(d_event, text);
            // Also takes 14 and 15, so popping comes up twice as often as any other call.
            default:
                return zrkapi_EventFormatter_popElement(d_event);
        }
    }

    int begin(int rc) {
        if (rc != 0 || !dynamic_cast<TickPublishEvent*>(d_event.event.get())) return rc;
        SchemaFieldDefImpl& definition = lastRoot()->definition();
        // A new flat message starts with an empty set of values. For any other type the old set is
        // dropped, or it would be compared with the wrong message.
        d_flatValues = definition.type->isFlat() ? std::make_unique<FieldImpl>(definition) : nullptr;
        return 0;
    }
    int note(int rc, const char* name, Value value) {
        // A datetime without parts writes nothing, so the element can still be made null.
        if (std::string_view(name) == "moment" && std::holds_alternative<std::string>(value) &&
            std::get<std::string>(value).empty()) {
            return rc;
        }
        // What the flat message accepted, a tree with the same definition must accept too; a
        // refusal here is a failure in itself.
        if (rc == 0 && d_flatValues) require(d_flatValues->setElement(Name(name), std::move(value), true) == 0);
        return rc;
    }

    const TestEvent d_event;
    const Ref<TopicImpl> d_topic;
    std::unique_ptr<FieldImpl> d_flatValues;  // of the last message, where that has no tree of its own
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0 || size > 600) return 0;
    Run run(data[0]);
    // The first byte is the kind, and each three after it are a call; one or two bytes left over
    // are ignored. The limit of 600 bytes thus allows 199 calls.
    for (size_t i = 1; i + 3 <= size; i += 3) run.call(data[i], data[i + 1], data[i + 2]);
    // No append follows the last message, so it has to be checked here.
    run.checkLastMessage();
    return 0;
}
