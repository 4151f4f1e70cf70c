#include "zrkapi_subscriptioneventparser.h"

#include "qensb_fixedmemstreambuf.h"
#include "qutber_berdecoder.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_selfdescvalue.h"
#include "zrkapi_throttlestrategypertick.h"
#include "zrkapi_valueconversion.h"

namespace Tarnwell {
namespace {

using apimsg::SubscriptionDataEvent;
using qutl::Severity;

ZRK_LOG_CATEGORY("SubscriptionEventParser");

struct MessageWithPayload : MessageImpl {
    apimsg::SubscriptionDataPayload payload;
};

// Null where the schema has none, which is usual in a feed: so no error is composed for it.
FieldImpl* findOrMake(FieldImpl* parent, int id) {
    FieldImpl* element = nullptr;
    const int position = parent->definition().type->findPosition(id);
    return position >= 0 && parent->getOrMakeElementAt(&element, position) == 0 ? element : nullptr;
}

// Decoded first, and then set: that alone would judge a peer's text as strictly as a program's.
int setFieldValue(FieldImpl* element, Value value) {
    if (!ValueConversion::decode(&value, element->definition()) && element->datatype() == ZRKAPI_DATATYPE_ENUMERATION) {
        ZRK_LOG_CATEGORY("SetFieldValue");
        static constexpr const char* text = "Enumeration type could not be found.";
        logPerTick(zrkLogScope, Severity::ERROR, [](LogMessage& message) { message << text; });
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "%s", text);
    }
    // A time of day for a DATE, or a date for a TIME: set, but without parts.
    const auto* const datetime = std::get_if<zrkapi_HighPrecisionDatetime>(&value);
    if (datetime && !datetime->datetime.parts) return element->setDecoded(std::move(value));
    return element->setValue(std::move(value));
}

void logFault(const SelfDescFault& fault, const apimsg::SelfDescField& field, const FieldImpl& element,
              const FieldImpl& parent) {
    static auto* const throttles = new ThrottleStrategyPerTick[SelfDescFault::NUM_KINDS];
    throttles[fault.kind].logIfWanted(zrkLogScope, fault.severity(), [&](LogMessage& message) {
        message << fault.text(field, true);
        if (fault.isOfLength()) {
            message.addAttribute(LabelUtil::fieldIdLabel(field.id()));
        } else {
            message.addAttribute(LabelUtil::fieldNameLabel(element.name().string()));
            message.addAttribute("ParentField", parent.name().string());
        }
    });
}

// The parts of a classic tick have ids that follow from that of the event.
enum ClassicPart { VALUE, SIZE, TIME };

template <ClassicPart part>
void setClassic(FieldImpl* root, const SubscriptionDataEvent& event, Value value) {
    FieldImpl* const element = findOrMake(root, static_cast<int>((event.eventId() << 16) + part));
    if (!element) {
        const char* const name = part == VALUE ? "value" : part == SIZE ? "size" : "time";
        logPerTick(zrkLogScope, Severity::ERROR,
                   [&](LogMessage& message) { message << "Failed to map " << name << " field"; });
    } else if (setFieldValue(element, std::move(value)) != 0) {
        logPerTick(zrkLogScope, Severity::ERROR,
                   [](LogMessage& message) { message << "Failed to map clasic tick value."; });
    }
}

// The service may have grown since the session has read its schema: the rest of a tick is still good. To say what is
// wrong takes longer than to read it, so that is left to a second decoder, for the log.
void decodeBer(FieldImpl* root, std::string_view part) {
    qensb::FixedMemInStreamBuf source(part.data(), part.size());
    qutber::BerDecoder decoder({.skipBadMembers = true});
    if (decoder.decode(&source, root) == 0 && decoder.severity() == 0) return;
    logPerTick(zrkLogScope, Severity::ERROR, [&](LogMessage& message) {
        qensb::FixedMemInStreamBuf again(part.data(), part.size());
        qutber::BerDecoder strictDecoder;
        FieldImpl unused(root->definition());
        const int rc = strictDecoder.decode(&again, &unused);
        message << "Decoding failed for schema based tick";
        message.addAttribute("Ret", rc).addAttribute("Reason", strictDecoder.loggedMessages());
    });
}

}  // namespace

void SubscriptionEventParser::parse(MessageImpl* message, SchemaFieldDefImpl& definition,
                                    const SubscriptionDataEvent& event) {
    auto made = std::make_shared<FieldImpl>(definition, true);
    FieldImpl* const root = made.get();
    message->elements = std::move(made);
    switch (event.format()) {
        case SubscriptionDataEvent::SELF_DESCRIBING:
            return parseSelfDescribingFields(root, event);
        case SubscriptionDataEvent::CLASSIC:
            return parseClassic(root, event);
        case SubscriptionDataEvent::CLASSIC_HYBRID:
            parseClassic(root, event);
            return parseSelfDescribingFields(root, event);
        case SubscriptionDataEvent::SCHEMA_BASED:
            return parseSchemaBased(message, root, event);
    }
}

Ref<MessageImpl> SubscriptionEventParser::createMessage(SchemaFieldDefImpl& definition,
                                                        const SubscriptionDataEvent& event,
                                                        apimsg::SubscriptionDataPayload payload) {
    const Ref<MessageWithPayload> message = make<MessageWithPayload>();
    parse(message.get(), definition, event);
    if (!message->privateData.empty()) message->payload = std::move(payload);
    return message;
}

void SubscriptionEventParser::parseClassic(FieldImpl* root, const SubscriptionDataEvent& event) {
    if (const auto value = event.value()) setClassic<VALUE>(root, event, static_cast<float>(*value));
    if (const auto size = event.size()) setClassic<SIZE>(root, event, *size);

    zrkapi_HighPrecisionDatetime time{};
    time.datetime.parts = ZRKAPI_DATETIME_TIME;
    time.datetime.hours = static_cast<uint8_t>(event.eventTime() / 3600 % 24);
    time.datetime.minutes = static_cast<uint8_t>(event.eventTime() / 60 % 60);
    time.datetime.seconds = static_cast<uint8_t>(event.eventTime() % 60);
    setClassic<TIME>(root, event, time);
}

void SubscriptionEventParser::parseSchemaBased(MessageImpl* message, FieldImpl* root,
                                               const SubscriptionDataEvent& event) {
    const apimsg::SchemaBasedEventReader reader(event);
    if (reader.schemaPart().empty()) {
        logPerTick(zrkLogScope, Severity::ERROR, [](LogMessage& text) {
            text << "The event received is not schema based. Go ahead and process self describing event field part.";
        });
    } else if (reader.encodingType() == reader.BER) {
        decodeBer(root, reader.schemaPart());
    } else if (reader.encodingType() == reader.PRIVATE_DATA) {
        message->privateData = reader.schemaPart();
    } else {
        logPerTick(zrkLogScope, Severity::ERROR, [&](LogMessage& text) {
            text << "Received unsupported encoding type for SCHEMA_BASED subscription event.";
            text.addAttribute("EncodingType", std::to_string(reader.encodingType()));
        });
    }
    parseSelfDescribingFields(root, apimsg::SelfDescEventIterator(reader.fields()));
}

void SubscriptionEventParser::parseSelfDescribingFields(FieldImpl* root, apimsg::SelfDescEventIterator fields) {
    while (fields.next()) decodeField(root, fields.field());
}

void SubscriptionEventParser::decodeField(FieldImpl* parent, const apimsg::SelfDescField& field) {
    FieldImpl* const element = findOrMake(parent, field.id());
    if (!element) {
        logPerTick(zrkLogScope, Severity::DEBUG,
                   [&](LogMessage& message) { message << "Failed to create subfield with id" << field.id(); });
        return;
    }
    if (field.isNull()) {
        if (!element->isArray()) element->setNull();
        return;
    }
    SelfDescFaults faults;
    std::optional<Value> value = SelfDescValue::decode(field, &faults);
    for (const SelfDescFault& fault : faults) logFault(fault, field, *element, *parent);
    if (value) (void)setFieldValue(element, std::move(*value));
}

}  // namespace Tarnwell
