/*
 * Makes new events out of existing ones and walks the fields of an event with compressed ones
 * opened up. Both copies go through a formatter in one order: header, value with size, fields,
 * then flags. The iterator keeps an outer walk and at most one nested walk, which has to end
 * before the outer one moves on.
 */
#include "apimsg_selfdesceventutil.h"

#include "qors_assert.h"

namespace Tarnwell::apimsg {
namespace {

using Event = SubscriptionDataEvent;

void copyValueAndSize(SelfDescEventFormatter* copy, const Event& event) {
    if (event.size()) copy->appendValueAndSize(*event.value(), *event.size());
}

void copyFlags(SelfDescEventFormatter* copy, const Event& event) {
    if (event.shortFlags()) copy->appendFlags(*event.shortFlags(), event.longFlags());
}

}  // namespace

SelfDescEventFormatter SelfDescEventUtil::filteredCopy(const Event& event, const std::set<int>& fieldIds,
                                                       bool* hasFields) {
    QORS_ASSERT(event.format() == Event::SELF_DESCRIBING || event.isHybrid());
    SubscriptionDataEventHeader header = event.header();
    // Cleared in a local copy of the header, so the source event keeps both. toClassic leaves them
    // as they are.
    header.isExtended = header.traceFlag = false;
    SelfDescEventFormatter copy(header);
    copyValueAndSize(&copy, event);
    *hasFields = false;
    for (SelfDescEventIterator fields(event); fields.next();) {
        const SelfDescField& field = fields.field();
        // Fields that share a wanted id are all copied, in their old order. If none matches, the
        // event still comes back, with *hasFields false.
        if (!fieldIds.contains(field.id())) continue;
        copy.appendField(field.id(), field.dataType(), field.data(), field.isNull());
        *hasFields = true;
    }
    copyFlags(&copy, event);
    return copy;
}

SelfDescEventFormatter SelfDescEventUtil::toClassic(const Event& event) {
    QORS_ASSERT(event.valueLength() == 8);
    SubscriptionDataEventHeader header = event.header();
    header.format = event.isHybrid() ? Event::CLASSIC_HYBRID : Event::CLASSIC;
    SelfDescEventFormatter copy(header);
    copyValueAndSize(&copy, event);
    // The field bytes go over as one block, so ids, types and order stay the same.
    copy.appendBytes(SelfDescEventIterator::fieldsOf(event));
    copyFlags(&copy, event);
    return copy;
}

bool DecompressingEventIterator::next() {
    if (nextNested()) return true;
    if (!d_outer.next()) return false;
    if (const SelfDescField& outer = d_outer.field(); outer.dataType() == SelfDescDataType::e_COMPRESSED) {
        d_nested = d_factory(d_eventId, outer.id(), outer.data());
        // The result doesn't matter: if nothing is found, d_nestedField is null and field() gives
        // the compressed field itself.
        nextNested();
    }
    return true;
}

bool DecompressingEventIterator::nextNested() {
    d_nestedField = d_nested ? d_nested->next() : nullptr;
    // Once a nested walk has ended it must not be asked again.
    if (!d_nestedField) d_nested.reset();
    return d_nestedField;
}

}  // namespace Tarnwell::apimsg
