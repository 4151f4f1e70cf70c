// Walks the self-describing fields of an event, wherever its format has them:
//
//     for (SelfDescEventIterator fields(event); fields.next();) use(fields.field());
//
// The walk ends before a field that doesn't lie within the event. A COMPRESSED field is one like any other.
#pragma once

#include "apimsg_schemabasedevent.h"
#include "apimsg_selfdescfield.h"

namespace Tarnwell::apimsg {

class SelfDescEventIterator {
public:
    explicit SelfDescEventIterator(std::string_view fields) : d_rest(fields) {}
    explicit SelfDescEventIterator(const SubscriptionDataEvent& event) : d_rest(fieldsOf(event)) {}

    bool next() {
        const size_t length = SelfDescField::wholeLength(d_rest);
        if (length == 0) return false;
        d_field = SelfDescField(d_rest.data());
        d_rest.remove_prefix(length);
        return true;
    }
    const SelfDescField& field() const { return d_field; }

    // The bytes in which the event's fields lie; none for a format without fields.
    static std::string_view fieldsOf(const SubscriptionDataEvent& event) {
        const std::string_view body = event.body();
        if (event.format() == SubscriptionDataEvent::SELF_DESCRIBING) return body;
        if (!event.isHybrid()) return SchemaBasedEventReader(event).fields();
        const size_t before = event.valueLength() + 4, behind = event.hasFlags() ? 8 : 0;
        return body.size() < before + behind ? std::string_view() : body.substr(before, body.size() - before - behind);
    }

private:
    std::string_view d_rest;
    SelfDescField d_field{nullptr};
};

using SchemaBasedEventFieldIterator = SelfDescEventIterator;

}  // namespace Tarnwell::apimsg
