/*
 * Adds shared ownership to AggregateRaw, which does the work on plain pointers: holders keep the
 * data and its schema alive. Navigation and changes go as lambdas through step or change, which
 * supply the Error to fill. A failure is represented by an Aggregate that holds an Error in place
 * of data.
 */
#include "qimm_aggregate.h"

#include <cstdarg>
#include <cstdio>

#include "qoxm_choice.h"

namespace Tarnwell::qimm {

using namespace qoxm;
using enum ErrorCode::Value;

Aggregate::Aggregate(std::shared_ptr<const RecordDef> record, Type type) {
    if (type == QOXM_VOID) type = record->recordType() == RecordDef::CHOICE ? QOXM_CHOICE : QOXM_LIST;
    if (record->isConstraintFor(type)) {
        // A one-element list owns the value; the raw part only points into it, so the holder must
        // stay with it.
        const auto holder = std::make_shared<List>(RowLayout{type});
        *this = {AggregateRaw((*holder)[0], record.get()), record, holder};
        makeValue();
    } else if (type >= QOXM_CHAR && ElemType::isAggregateType(type)) {
        const bool isChoice = ElemType::isChoiceType(type);
        *this = makeError(isChoice ? e_NOT_A_CHOICE : e_NOT_A_SEQUENCE,
                          "Attempt to create a %s aggregate from non-%s record def \"%s\"", ElemType::toAscii(type),
                          isChoice ? "CHOICE" : "SEQUENCE", RecordDef::displayName(record.get()));
    } else {
        *this = makeError(e_NOT_A_RECORD,
                          "Attempt to specify a record definition when constructing an object of non-aggregate type %s",
                          ElemType::toAscii(type));
    }
}

Aggregate::Aggregate(const std::shared_ptr<const Schema>& schema, const char* recordName, Type type) {
    // The schema must not be null. The shared_ptr made below points at the record but shares
    // ownership of the schema, which therefore lives as long as the record is in use.
    const RecordDef* const record = schema->lookupRecord(recordName);
    *this = record ? Aggregate(std::shared_ptr<const RecordDef>(schema, record), type)
                   : makeError(e_NOT_A_RECORD, "Unable to find record \"%s\" in schema", recordName);
}

Aggregate Aggregate::clone() const {
    // An error is copied through an empty Aggregate, because makeErrorOrCopy on an error object
    // returns that object and would share its Error.
    if (dataType() == QOXM_VOID)
        return Aggregate().makeErrorOrCopy(isError() ? *static_cast<const Error*>(data()) : Error());
    // Passed along with the data so that a null value stays null in the copy.
    const int nullness = isNull();
    const auto holder = std::make_shared<List>();
    holder->insertElement(0, {data(), dataType(), &nullness});
    const ElemRef element = (*holder)[0];

    // The schema stays shared with the original; only the data gets a new holder.
    Aggregate copy(*this, d_schemaHolder, holder);
    copy.moveTo({element.data(), dataType(), element.nullnessWord()});  // a row stays a row
    return copy;
}

Aggregate Aggregate::cloneAll() const {
    Aggregate copy = clone();
    // Without a schema the plain clone is complete. Otherwise the copy is moved onto its own
    // schema and holds it, so it no longer depends on the original's.
    if (const Schema* const original = AggregateRaw::schema()) {
        const auto holder = std::make_shared<const Schema>(*original);
        copy.moveTo(*holder);
        copy.d_schemaHolder = holder;
    }
    return copy;
}

Aggregate Aggregate::makeErrorOrCopy(Error error) const {
    // Code 0 means no failure. An object that is already an error keeps it, so a later failure
    // can't hide the first one.
    if (error.code == 0 || isError()) return *this;
    const auto holder = std::make_shared<Error>(std::move(error));
    return {AggregateRaw(holder.get()), nullptr, holder};
}

Aggregate Aggregate::makeError(int code, const char* format, ...) const {
    // A longer message is cut at 511 characters.
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return makeErrorOrCopy({text, code});
}

Aggregate Aggregate::getField(bool makeNonNull, std::initializer_list<FieldSelector> path) const {
    return step(
        [&](AggregateRaw* result, Error* error) { return AggregateRaw::getField(result, error, makeNonNull, path); });
}

Aggregate Aggregate::fieldById(int id) const {
    // Here result itself descends, so it has to arrive already standing at this object.
    return step([&](AggregateRaw* result, Error* error) { return result->descendIntoFieldById(error, id); });
}

Aggregate Aggregate::fieldByIndex(int index) const {
    return step([&](AggregateRaw* result, Error* error) { return result->descendIntoFieldByIndex(error, index); });
}

Aggregate Aggregate::anonymousField(int index) const {
    return step([&](AggregateRaw* result, Error* error) { return AggregateRaw::anonymousField(result, error, index); });
}

Aggregate Aggregate::anonymousField() const {
    // With no record or fewer than two candidates, index 0 is tried and any error comes from
    // there.
    if (!recordDef() || recordDef()->numAnonymousFields() < 2) return anonymousField(0);
    return makeError(e_AMBIGUOUS_ANONYMOUS_FIELD,
                     "anonymousField() called for object with multiple anonymous fields.  Cannot pick one.");
}

Aggregate Aggregate::selection() const {
    return step([&](AggregateRaw* result, Error* error) {
        // A nonzero return skips the descent and leaves its error in place. Index -1 stands for
        // the current selection.
        return findUnambiguousChoice(result, error, "selection") || result->descendIntoFieldByIndex(error, -1);
    });
}

Aggregate Aggregate::makeSelection(const char* name) const {
    return step([&](AggregateRaw* result, Error* error) { return AggregateRaw::makeSelection(result, error, name); });
}

Aggregate Aggregate::makeSelectionById(int id) const {
    return step([&](AggregateRaw* result, Error* error) { return AggregateRaw::makeSelectionById(result, error, id); });
}

Aggregate Aggregate::makeSelectionByIndex(int index) const {
    return step(
        [&](AggregateRaw* result, Error* error) { return AggregateRaw::makeSelectionByIndex(result, error, index); });
}

// Const, like the three calls below, because the handle stays put; the value it refers to changes,
// also for other handles on it.
Aggregate Aggregate::resize(int newLength) const {
    return change([&](Error* error) { return AggregateRaw::resize(error, newLength); });
}

Aggregate Aggregate::insertItems(int index, int count) const {
    return change([&](Error* error) { return AggregateRaw::insertItems(error, index, count); });
}

Aggregate Aggregate::insertNullItems(int index, int count) const {
    return change([&](Error* error) { return AggregateRaw::insertNullItems(error, index, count); });
}

Aggregate Aggregate::removeItems(int index, int count) const {
    return change([&](Error* error) { return AggregateRaw::removeItems(error, index, count); });
}

bool Aggregate::isUnset() const {
    const ElemRef value = asElemRef();
    // An array with a record is unset when it is empty, whatever its null state.
    if (recordDef() && ElemType::isArrayType(dataType())) return length() == 0;
    // A choice is unset while nothing is selected. A plain choice or an array without a record
    // goes on to the type's own test.
    if (dataType() == QOXM_CHOICE_ARRAY_ITEM || (recordDef() && dataType() == QOXM_CHOICE)) {
        return value.as<Choice>().selector() == Choice::NO_SELECTION;
    }
    return value.descriptor().isUnset(value.data());
}

}  // namespace Tarnwell::qimm
