// The body of a SCHEMA_BASED event: a descriptor, a part that is encoded by the service's schema, and, only where the
// descriptor is the long one, self-describing fields.
//
//     short:  0000 and the encoding type (1)  part, padded to the end of the event
//     long:   1000 and the encoding type (1)  length of descriptor and part (3)  part, padded  fields
#pragma once

#include "apimsg_subscriptiondataevent.h"

namespace Tarnwell::apimsg {

// An event of another format, or whose descriptor is missing or claims more than there is, has neither part nor fields.
class SchemaBasedEventReader {
public:
    enum EncodingType : int { BER = 2, PRIVATE_DATA = 5 };
    static constexpr uint32_t LONG_DESCRIPTOR_BIT = 1u << 31, LENGTH_MASK = 0xFFFFFF;

    explicit SchemaBasedEventReader(const SubscriptionDataEvent& event) {
        const std::string_view body = event.body();
        if (event.format() != SubscriptionDataEvent::SCHEMA_BASED || body.empty()) return;
        d_descriptor = qors::loadBigEndian<uint32_t>(body.data());
        const size_t length = d_descriptor & LENGTH_MASK;
        if (!hasLongDescriptor()) {
            d_part = body.substr(1);
        } else if (length >= 4 && length <= body.size()) {
            d_part = body.substr(4, length - 4);
            d_fields = body.substr((length + 3) / 4 * 4);
        }
    }

    bool hasLongDescriptor() const { return d_descriptor & LONG_DESCRIPTOR_BIT; }
    int encodingType() const { return d_descriptor >> 24 & 0xF; }
    std::string_view schemaPart() const { return d_part; }  // with its padding
    std::string_view fields() const { return d_fields; }

private:
    uint32_t d_descriptor = 0;
    std::string_view d_part, d_fields;
};

}  // namespace Tarnwell::apimsg
