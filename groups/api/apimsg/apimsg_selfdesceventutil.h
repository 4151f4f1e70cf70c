// Events made of other events, and a walk into the fields that a COMPRESSED field stands for. Not used by sessions.
#pragma once

#include <functional>
#include <memory>
#include <set>

#include "apimsg_selfdescevent.h"
#include "apimsg_selfdesceventformatter.h"

namespace Tarnwell::apimsg {

struct SelfDescEventUtil {
    // A self-describing or hybrid event with only these of its fields.
    static SelfDescEventFormatter filteredCopy(const SubscriptionDataEvent& event, const std::set<int>& fieldIds,
                                               bool* hasFields);

    // The CLASSIC or CLASSIC_HYBRID event for a CLASSIC64 or CLASSIC64_HYBRID one: its value is rounded.
    static SelfDescEventFormatter toClassic(const SubscriptionDataEvent& event);
};

// As SelfDescEventIterator, but in place of a COMPRESSED field it gives those that the factory finds in it. Where that
// finds none, the field is one like any other.
class DecompressingEventIterator {
public:
    class Nested {
    public:
        virtual ~Nested() = default;
        virtual const SelfDescField* next() = 0;  // null at the end
    };
    using DecompressorFactory =
        std::function<std::unique_ptr<Nested>(uint32_t eventId, int fieldId, std::string_view data)>;

    DecompressingEventIterator(const SubscriptionDataEvent& event, DecompressorFactory factory)
        : d_eventId(event.eventId()), d_outer(event), d_factory(std::move(factory)) {}

    bool next();
    const SelfDescField& field() const { return d_nestedField ? *d_nestedField : d_outer.field(); }

private:
    bool nextNested();

    uint32_t d_eventId;
    SelfDescEventIterator d_outer;
    DecompressorFactory d_factory;
    std::unique_ptr<Nested> d_nested;
    const SelfDescField* d_nestedField = nullptr;
};

}  // namespace Tarnwell::apimsg
