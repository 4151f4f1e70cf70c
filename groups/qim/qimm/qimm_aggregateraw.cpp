/*
 * Moves a view through typed data and, in step with it, through the record and field definitions
 * that describe it. The descend methods change the view itself; the const methods copy it into a
 * result first, or leave the view alone and write to the data it refers to. Lookups by name or id
 * give an index, and descendIntoFieldByIndex takes the step, so lists, rows and choices share one
 * path. Failing calls fill the caller's Error and return nonzero. Null data is turned into a
 * value, with its defaults, by makeValue, which has to happen before anything is stored inside it.
 */
#include "qimm_aggregateraw.h"

#include <algorithm>
#include <climits>

#include "qenat_formattingmode.h"
#include "qoxm_block.h"
#include "qoxm_choice.h"
#include "qoxm_recordcompareutil.h"
#include "qoxm_recordfitutil.h"
#include "qoxm_recordprintutil.h"

namespace Tarnwell::qimm {

using namespace qoxm;
using enum ErrorCode::Value;

// The schema comes from the record, so a view without a record has no schema here either.
AggregateRaw::AggregateRaw(ElemRef value, const RecordDef* record)
    : d_value(value), d_schema_p(record ? &record->schema() : nullptr), d_recordDef_p(record) {}

// A parent type of VOID marks a top level; enter relies on it.
void AggregateRaw::clearParent() {
    d_parentData_p = nullptr;
    d_parentType = QOXM_VOID;
    d_indexInParent = -1;
}

// For a copied value of the same shape: the record and field definitions still fit, but the copy
// is a top level and has no parent.
void AggregateRaw::moveTo(ElemRef copy) {
    d_value = copy;
    clearParent();
}

// The copy must hold the same records and fields in the same order, since definitions are carried
// over by position. The view must have a schema already.
void AggregateRaw::moveTo(const Schema& copy) {
    for (int i = 0; i < d_schema_p->numRecords(); ++i) {
        const RecordDef& record = d_schema_p->record(i);
        for (int j = 0; j < record.numFields(); ++j) {
            // Found by address and not by name, because fields may be nameless and names may recur
            // in other records.
            if (d_fieldDef_p == &record.field(j)) d_fieldDef_p = &copy.record(i).field(j);
        }
    }
    if (d_recordDef_p) d_recordDef_p = &copy.record(d_recordDef_p->index());
    d_schema_p = &copy;
}

// A table whose rows hold one nameless scalar is treated as an array of that scalar:
// descendIntoArrayItem goes through the row to the scalar. A name on the field, or a second field,
// makes it an ordinary table.
bool AggregateRaw::isScalarArrayTable() const {
    return dataType() == QOXM_TABLE && d_recordDef_p && d_recordDef_p->numFields() == 1 &&
           !d_recordDef_p->field(0).fieldName() && ElemType::isScalarType(d_recordDef_p->field(0).elemType());
}

bool AggregateRaw::isNillable() const {
    return d_fieldDef_p && d_fieldDef_p->formattingMode() == qenat::FormattingMode::e_NILLABLE;
}

// Fields

void AggregateRaw::enter(ElemRef child, int index) {
    // A top level that something is entered from can't stay null. Deeper levels are not touched
    // here; array items are dealt with in descendIntoArrayItem.
    if (d_parentType == QOXM_VOID) d_value.clearNullnessBit();
    // The parent is recorded from the current value, so this has to come before d_value is
    // replaced.
    d_parentData_p = data();
    d_parentType = dataType();
    d_indexInParent = index;
    d_value = child;
}

void AggregateRaw::enterField(ElemRef child, int index) {
    // Looked up in the record of the level being left, so it must precede the next line, which
    // replaces that record. In an unconstrained list both become null.
    d_fieldDef_p = hasFieldByIndex(index) ? &d_recordDef_p->field(index) : nullptr;
    d_recordDef_p = d_fieldDef_p ? d_fieldDef_p->recordConstraint() : nullptr;
    enter(child, index);
}

// An item keeps the field and record definitions of its array, which is why defaults and
// nillability can be asked of either.
int AggregateRaw::descendIntoArrayItem(Error* error, int index, bool makeNonNull) {
    if (!array()) return error->fail(e_NOT_AN_ARRAY, "Attempt to index a non-array object of type ", dataType());
    if (index < 0 || index >= length())
        return error->fail(e_BAD_ARRAY_INDEX, "Invalid array index ", index, " used for ", dataType());
    // Has to be asked before enter, after which the view stands on the row and no longer on the
    // table.
    const bool isElementOfRow = isScalarArrayTable();
    const ElemRef item = array()->item(data(), index);
    // Stepping to a row that isn't nillable makes it a value, even for reading. A nillable row, or
    // one that stands for a scalar, keeps its null unless the caller asks for something writable.
    if (makeNonNull || !(isElementOfRow || isNillable())) item.clearNullnessBit();
    enter(item, index);
    return isElementOfRow ? descendIntoFieldByIndex(error, 0) : 0;
}

int AggregateRaw::descendIntoFieldByIndex(Error* error, int index) {
    // Tests the stored type and not the type, because a table's row is kept as a list as well and
    // takes this path.
    if (d_value.storedType() == QOXM_LIST) {
        if (index < 0 || index >= length()) {
            return error->fail(e_BAD_FIELD_INDEX, "Invalid field index ", index, " specified for ", dataType(), " ",
                               d_recordDef_p);
        }
        enterField(d_value.as<List>()[index], index);
        return 0;
    }
    if (!isChoice())
        return error->fail(e_NOT_A_RECORD, "Attempt to access field index ", index, " on non-record type ", dataType());

    Choice& choice = d_value.as<Choice>();
    // In a choice a negative index means the current selection. Any other index has to match it:
    // with nothing selected, index 1 fails and the message reports field -1.
    if (index >= 0 && index != choice.selector()) {
        return error->fail(e_NOT_SELECTED, "Attempt to access field ", index, " in ", dataType(), " ", d_recordDef_p,
                           " but field ", choice.selector(), " is currently selected");
    }
    // Asking for the selection where there is none is no error: the view becomes empty and the
    // call succeeds.
    if (choice.selector() == Choice::NO_SELECTION) {
        reset();
    } else {
        enterField(choice.selection(), choice.selector());
    }
    return 0;
}

int AggregateRaw::descendIntoFieldById(Error* error, int id) {
    int index = 0;
    // The index may be -1 here, for NO_ID on a choice, and then the step goes to the current
    // selection.
    return findFieldIndexById(&index, error, id, "fieldById or setFieldById") ? -1
                                                                              : descendIntoFieldByIndex(error, index);
}

int AggregateRaw::descendByName(Error* error, const char* name, const RecordPath* outer) {
    int index = -1;
    // An empty name on a choice skips the lookup and leaves the index at -1, the current
    // selection.
    if (!(isChoice() && !*name) && findFieldIndexByName(&index, error, name, "field or setField", outer)) return -1;
    // Taken before the descent, which replaces the record. The path is a chain through the stack
    // frames of this recursion and links the records passed so far.
    const RecordPath path{d_recordDef_p, outer};
    if (descendIntoFieldByIndex(error, index)) return -1;
    // The index may be that of a nameless field which merely contains the name, so the same name
    // is looked up again one level down. "credit" on the test's Order gives index 6, the nameless
    // choice, and then index 1 within it.
    const bool isInsideAnonymous = d_fieldDef_p && !d_fieldDef_p->fieldName() && ElemType::isAggregateType(dataType());
    return isInsideAnonymous ? descendByName(error, name, &path) : 0;
}

int AggregateRaw::descendIntoField(Error* error, FieldSelector selector, bool makeNonNull) {
    // 1 means that there was no step to take, as opposed to 0 for success and -1 for an error.
    if (selector.kind == FieldSelector::e_NONE) return 1;
    return selector.kind == FieldSelector::e_NAME ? descendIntoFieldByName(error, selector.name)
                                                  : descendIntoArrayItem(error, selector.index, makeNonNull);
}

int AggregateRaw::getField(AggregateRaw* result, Error* error, bool makeNonNull,
                           std::initializer_list<FieldSelector> path) const {
    *result = *this;
    // Stays 1 for an empty path, with the error untouched and the result a copy of this view.
    // After a failure the result stands wherever the walk stopped, so callers must not use it.
    int status = 1;
    for (const FieldSelector& selector : path) {
        if (selector.kind == FieldSelector::e_NONE) break;
        status = result->descendIntoField(error, selector, makeNonNull);
        if (status) break;
    }
    return status;
}

// The index counts nameless fields only. In a record with one nameless field at position 6, index
// 0 gives field 6.
int AggregateRaw::anonymousField(AggregateRaw* result, Error* error, int index) const {
    if (!d_recordDef_p)
        return error->fail(e_NOT_A_RECORD, "Called anonymousField on unconstrained ", dataType(), " object");
    if (d_recordDef_p->numAnonymousFields() == 0) {
        return error->fail(e_BAD_FIELD_INDEX, "Called anonymousField for ", dataType(), " ", d_recordDef_p,
                           " that contains no anonymous fields");
    }
    for (int i = 0, numSeen = 0; i < d_recordDef_p->numFields(); ++i) {
        // The counter moves on for nameless fields alone, since the second test runs only if the
        // first holds.
        if (!d_recordDef_p->field(i).fieldName() && numSeen++ == index) return fieldByIndex(result, error, i);
    }
    return error->fail(e_BAD_FIELD_INDEX, "Invalid index ", index, " passed to anonymousField for ", dataType(), " ",
                       d_recordDef_p);
}

int AggregateRaw::anonymousField(AggregateRaw* result, Error* error) const {
    // With no record, or no nameless field, the indexed call is left to give the error that fits.
    if (!d_recordDef_p || d_recordDef_p->numAnonymousFields() < 2) return anonymousField(result, error, 0);
    return error->fail(e_AMBIGUOUS_ANONYMOUS_FIELD, "Called anonymousField for ", dataType(), " ", d_recordDef_p,
                       " that contains ambiguous anonymous fields");
}

// The pieces say which field was asked for and go into the message as they are. Lookups by name
// and id call this first, as they read the record without a further check.
template <class... Pieces>
int AggregateRaw::checkHasRecord(Error* error, const char* caller, const Pieces&... field) const {
    if (d_recordDef_p) return 0;
    const char* const what = ElemType::isAggregateType(dataType()) ? " on unconstrained " : " on array type: ";
    return error->fail(e_NOT_A_RECORD, "Attempt to call ", caller, " with field ", field..., what, dataType());
}

int AggregateRaw::findFieldIndexByName(int* index, Error* error, const char* name, const char* caller,
                                       const RecordPath* outer) const {
    if (!name) name = "";
    if (checkHasRecord(error, caller, "name \"", name, "\"")) return -1;
    // An empty name on a choice succeeds with index -1, "no selection". On other records it is
    // looked up like any name.
    const bool isSelection = !*name && d_recordDef_p->recordType() == RecordDef::CHOICE;
    *index = isSelection ? -1 : d_recordDef_p->fieldIndexExtended(name, outer);
    // A found index may belong to a nameless field that holds the name further down; callers have
    // to go on from there.
    if (isSelection || *index >= 0) return 0;
    return error->fail(e_BAD_FIELD_NAME, "Invalid field name \"", name, "\" in ", dataType(), " ", d_recordDef_p,
                       " passed to ", caller);
}

int AggregateRaw::findFieldIndexById(int* index, Error* error, int id, const char* caller) const {
    if (checkHasRecord(error, caller, "id ", id)) return -1;
    *index = d_recordDef_p->fieldIndex(id);
    // NO_ID on a choice passes with index -1, so that makeSelectionById can clear a selection.
    // Anything else that isn't found is an error, such as id 0 in a choice with ids 10 and 20.
    if (*index >= 0 || (id == NO_ID && d_recordDef_p->recordType() == RecordDef::CHOICE)) return 0;
    return error->fail(e_BAD_FIELD_ID, "Invalid field ID ", id, " in ", dataType(), " ", d_recordDef_p, " passed to ",
                       caller);
}

// Choices

int AggregateRaw::findUnambiguousChoice(AggregateRaw* result, Error* error, const char* caller) const {
    // Kept for the message, because the result moves away from this view in the loop.
    const Type type = dataType();
    for (*result = *this; !result->isChoice();) {
        // Goes down through nameless fields, one level a turn, until it reaches a choice. Having
        // several of them gets an error of its own, and any other failure is reported as "not a
        // choice", under the caller's name and with the type it started from.
        if (result->anonymousField(result, error) == 0) continue;
        if (error->code != e_AMBIGUOUS_ANONYMOUS_FIELD)
            return error->fail(e_NOT_A_CHOICE, caller, " called on aggregate of type ", type);
        return error->fail(e_AMBIGUOUS_ANONYMOUS_FIELD, caller,
                           " called for object with multiple anonymous fields.  Cannot pick one.");
    }
    return 0;
}

// A failure returns the error code in place of a count. The codes are negative as ints, so a
// caller can tell them from any count.
int AggregateRaw::numSelections() const {
    AggregateRaw choice;
    Error error;
    return findUnambiguousChoice(&choice, &error, "numSelections") ? error.code
                                                                   : choice.d_value.as<Choice>().numSelections();
}

int AggregateRaw::selectorIndex() const {
    if (isError()) return errorCode();
    // An array is refused at once instead of being searched for a nameless choice.
    if (array()) return e_NOT_A_CHOICE;
    AggregateRaw choice;
    Error error;
    return findUnambiguousChoice(&choice, &error, "selectorIndex") ? error.code
                                                                   : choice.d_value.as<Choice>().selector();
}

int AggregateRaw::selectorId() const {
    AggregateRaw choice;
    Error error;
    const int index = findUnambiguousChoice(&choice, &error, "selectorId") ? -1 : choice.selectorIndex();
    // A negative index stands for no selection as well as for a failure, and both give NO_ID. In a
    // choice without a record the fields have no ids, so the index serves as one.
    return index < 0 ? NO_ID : choice.hasFieldByIndex(index) ? choice.d_recordDef_p->fieldId(index) : index;
}

const char* AggregateRaw::selector() const {
    AggregateRaw choice;
    Error error;
    const int index = findUnambiguousChoice(&choice, &error, "selector") ? -1 : choice.selectorIndex();
    // Gives an empty text if nothing is selected, but null if the selected field is nameless.
    return choice.hasFieldByIndex(index) ? choice.d_recordDef_p->field(index).fieldName() : "";
}

int AggregateRaw::makeSelection(AggregateRaw* result, Error* error, const char* name) const {
    if (!name || !*name) return makeSelectionByIndex(result, error, Choice::NO_SELECTION);
    // The walk runs on a copy, so the result is written only after the whole path has succeeded.
    AggregateRaw walker = *this;
    bool hasSelected = false;
    if (walker.selectByName(error, name, nullptr, &hasSelected)) return -1;
    // A name can be found without passing any choice, like "side" in an order. That is a plain
    // field and nothing to select.
    if (!hasSelected)
        return error->fail(e_NOT_A_CHOICE, "Called makeSelection on non-choice object of type ", dataType());
    *result = walker;
    return 0;
}

// Descends to the name, and selects in every choice on the way.
int AggregateRaw::selectByName(Error* error, const char* name, const RecordPath* outer, bool* hasSelected) {
    int index = 0;
    if (findFieldIndexByName(&index, error, name, "makeSelection", outer)) return -1;
    // Done at the outermost level and after the lookup, so a name that doesn't exist leaves a null
    // aggregate null.
    if (!outer) makeValue();
    const RecordPath path{d_recordDef_p, outer};
    const bool selects = d_recordDef_p->recordType() == RecordDef::CHOICE;
    // The call runs on a copy because this view is also where the result goes. Records that are no
    // choice are just stepped through, with nothing selected.
    if (selects ? AggregateRaw(*this).makeSelectionByIndex(this, error, index) : descendIntoFieldByIndex(error, index))
        return -1;
    *hasSelected |= selects;
    // The field definition can't be null if there is a record, since enterField takes the record
    // from it. A nameless field holds the name further down, so the search goes on with this
    // record added to the path.
    return d_recordDef_p && !d_fieldDef_p->fieldName() ? selectByName(error, name, &path, hasSelected) : 0;
}

int AggregateRaw::makeSelectionById(AggregateRaw* result, Error* error, int id) const {
    int index = 0;
    return findFieldIndexById(&index, error, id, "makeSelectionById") ? -1 : makeSelectionByIndex(result, error, index);
}

int AggregateRaw::makeSelectionByIndex(AggregateRaw* result, Error* error, int index) const {
    // Remembered so that a failed selection gives back the null that makeValue removes.
    const bool wasNull = isNull();
    makeValue();
    if (makeSelectionByIndexRaw(result, error, index)) {
        if (wasNull) makeNull();
        return -1;
    }
    // The raw call may leave the selection null; here it becomes a value and gets its defaults.
    result->makeValue();
    return 0;
}

int AggregateRaw::makeSelectionByIndexRaw(AggregateRaw* result, Error* error, int index) const {
    if (!isChoice()) return error->fail(e_NOT_A_CHOICE, "makeSelection called on aggregate of type ", dataType());
    Choice& choice = d_value.as<Choice>();
    // NO_SELECTION, -1, is within the range. With 2 selections the valid indices are -1, 0 and 1.
    if (index < Choice::NO_SELECTION || index >= choice.numSelections()) {
        return error->fail(e_BAD_FIELD_INDEX, "Invalid selection index ", index, " in ", dataType(), " ", d_recordDef_p,
                           " passed to makeSelectionByIndex");
    }
    choice.makeSelection(index);
    // After clearing the selection this passes -1 on, and the result is an empty view.
    return fieldByIndex(result, error, index);
}

// Nullness

bool AggregateRaw::isNull() const {
    // An item of a choice array is asked about its selection, not about a null bit of its own.
    // Below, a view bound to nothing, such as an error, counts as null.
    if (d_parentType == QOXM_CHOICE_ARRAY) return d_value.as<Choice>().isSelectionNull();
    return !d_value.isBound() || d_value.isNull();
}

void AggregateRaw::makeValue() const {
    // Existing values stay as they are; defaults go only into what was null.
    if (!d_value.isNull()) return;
    d_value.clearNullnessBit();
    if (d_recordDef_p) {
        RecordFitUtil::initializeFromRecord(d_value, *d_recordDef_p);
    } else if (d_fieldDef_p && d_fieldDef_p->hasDefault() && !array()) {
        d_value.replaceValue(d_fieldDef_p->defaultValue());
    }
}

void AggregateRaw::resetToDefault() const {
    // Must come first, as makeValue does nothing to a value. A nullable field, or one without a
    // definition to say otherwise, follows different paths below: nullable ones stay null and the
    // rest are filled anew.
    makeNull();
    if (!d_fieldDef_p || !d_fieldDef_p->isNullable()) makeValue();
}

// Arrays

int AggregateRaw::length() const {
    // A list or row gives its number of fields. What is neither that nor an array gives a negative
    // code, so callers that calculate with the length check array() beforehand.
    if (d_value.storedType() == QOXM_LIST) return d_value.as<List>().length();
    return array() ? array()->length(data()) : e_NOT_AN_ARRAY;
}

int AggregateRaw::capacity(size_t* numItems, Error* error) const {
    if (!array()) return error->fail(e_NOT_AN_ARRAY, dataType(), " is not an array type");
    *numItems = array()->capacity(data());
    return 0;
}

int AggregateRaw::reserveCapacity(Error* error, size_t numItems) const {
    // Called for its type check and error alone; the number isn't used.
    if (size_t present = 0; capacity(&present, error)) return -1;
    array()->reserveCapacity(data(), numItems);
    return 0;
}

int AggregateRaw::insertNullItems(Error* error, int index, int count) const {
    if (!array())
        return error->fail(e_NOT_AN_ARRAY, "Attempt to insert items into non-array aggregate of type ", dataType());
    // A negative index appends, but in scalar arrays only. For tables and choice arrays it stays
    // negative and is refused below.
    if (index < 0 && ElemType::isScalarArrayType(dataType())) index = length();
    // Written as a subtraction so that a large count can't overflow the sum with the length.
    if (index < 0 || index > length() || count > INT_MAX - length()) {
        return error->fail(e_BAD_ARRAY_INDEX, "Attempt to insert items at index ", index, " into ", dataType(),
                           " of length ", length());
    }
    // Also for a count of 0, which is how a null array becomes an empty one.
    makeValue();
    if (count > 0) array()->insertNullItems(data(), index, count);
    return 0;
}

int AggregateRaw::insertItems(Error* error, int index, int count) const {
    // Worked out before the insertion changes the length: with 2 items and index -1 the new ones
    // start at 2. The original index is still passed on, so that tables refuse a negative one.
    const int first = index < 0 ? length() : index;
    if (insertNullItems(error, index, count)) return -1;
    for (int i = 0; i < count; ++i) {
        const ElemRef item = array()->item(data(), first + i);
        if (item.type() == QOXM_ROW) {
            // Nillable rows stay null. Others are filled from the record through a temporary view,
            // which writes to the same row.
            if (d_recordDef_p && !isNillable()) AggregateRaw(item, d_recordDef_p).makeValue();
        } else if (d_fieldDef_p) {
            // With a field but no default the item stays as insertNullItems left it; zeros are for
            // arrays that have no field at all.
            if (d_fieldDef_p->hasDefault()) item.replaceValue(d_fieldDef_p->defaultValue());
        } else {
            visitScalar(item.type(), item.data(), []<class T>(T& value) {
                value = T();
                return 0;
            });
        }
    }
    return 0;
}

int AggregateRaw::insertNullItem(AggregateRaw* result, Error* error, int index) const {
    if (!array()) return error->fail(e_NOT_AN_ARRAY, "Attempt to insert into non-array aggregate of type ", dataType());
    if (ElemType::isScalarArrayType(dataType())) makeValue();
    // A negative index doesn't append here, because the same index is used afterwards to step to
    // the new item.
    if (index < 0 || index > length()) {
        return error->fail(e_BAD_ARRAY_INDEX, "Attempt to insert at index ", index, " into ", dataType(), " of length ",
                           length());
    }
    return insertNullItems(error, index, 1) ? -1 : getField(result, error, false, {index});
}

int AggregateRaw::removeItems(Error* error, int index, int count) const {
    if (!array())
        return error->fail(e_NOT_AN_ARRAY, "Attempt to remove items from non-array aggregate of type ", dataType());
    // The subtraction can't overflow once the index is known not to be negative. It also catches
    // an index past the end: index 1 with length 0 leaves -1, and every allowed count is larger.
    if (index < 0 || count < 0 || count > length() - index) {
        return error->fail(e_BAD_ARRAY_INDEX, "Attempt to remove at index ", index, " in ", dataType(), " of length ",
                           length());
    }
    array()->removeItems(data(), index, count);
    return 0;
}

int AggregateRaw::resize(Error* error, int newLength) const {
    if (!array()) return error->fail(e_NOT_AN_ARRAY, "Attempt to resize non-array aggregate of type ", dataType());
    if (newLength > length()) return insertItems(error, length(), newLength - length());
    // A negative length is passed on as the index, and removeItems refuses it. The max keeps the
    // subtraction from overflowing, as it would for INT_MIN.
    return removeItems(error, newLength, length() - std::max(newLength, 0));
}

// Values

int AggregateRaw::checkTakesScalar(Error* error) const {
    // The data of an error aggregate is its Error, which is handed on so that the first cause
    // survives.
    if (isError()) {
        *error = *static_cast<const Error*>(data());
        return -1;
    }
    if (!d_recordDef_p) return 0;
    if (isScalarArrayTable()) makeValue();
    return error->fail(e_NOT_CONFORMANT, "Value does not conform to record ", d_recordDef_p, " in schema");
}

// Expects an id that the enumeration has, or NO_ID; both callers check that. An int field keeps
// the id and a string field the name, with an empty text for NO_ID.
void AggregateRaw::storeEnumerator(int id) const {
    if (dataType() == QOXM_INT) {
        d_value.as<int>() = id;
    } else {
        d_value.as<std::string>() = id == NO_ID ? "" : enumeration()->lookupName(id);
    }
    // Writing through the reference doesn't make the field non-null by itself. This holds for
    // NO_ID too: "no enumerator" is a value, not null.
    d_value.clearNullnessBit();
}

int AggregateRaw::setEnumeratorName(Error* error, const char* name) const {
    QORS_ASSERT(enumeration());
    const int id = enumeration()->lookupId(name);
    // An empty name isn't an error but means "no enumerator".
    if (id == NO_ID && name && *name) {
        return error->fail(e_BAD_ENUMERATOR, "Attempt to set enumerator name \"", name, "\" in enumeration ",
                           enumeration());
    }
    storeEnumerator(id);
    return 0;
}

int AggregateRaw::setEnumeratorId(Error* error, int id) const {
    QORS_ASSERT(enumeration());
    if (id != NO_ID && !enumeration()->lookupName(id)) {
        return error->fail(e_BAD_ENUMERATOR, "Attempt to set enumerator ID ", id, " in enumeration ", enumeration());
    }
    storeEnumerator(id);
    return 0;
}

int AggregateRaw::setEnumeratorFromElemRef(Error* error, ConstElemRef source) const {
    int id = NO_ID;
    // Texts are taken as names; everything else goes through int, so 2.5 becomes id 2.
    const bool isName = source.type() == QOXM_STRING;
    if (!isName && Convert::convert(&id, QOXM_INT, source)) {
        return error->fail(e_BAD_CONVERSION, "Invalid conversion from \"", source.type(), "\" to enumeration ",
                           enumeration());
    }
    // Checked after the conversion, so a type that can't become an int is refused first.
    if (source.isNull()) {
        makeNull();
        return 0;
    }
    return isName ? setEnumeratorName(error, source.as<std::string>().c_str()) : setEnumeratorId(error, id);
}

// The result is unset, and stays so where nothing converts.
void AggregateRaw::convertInto(ElemRef result) const {
    // A stored id gives its name. An id that the enumeration lacks falls through to plain
    // conversion, so 12 is given as "12".
    if (enumeration() && dataType() == QOXM_INT && result.type() == QOXM_STRING) {
        if (const char* name = enumeration()->lookupName(d_value.as<int>()))
            return void(result.as<std::string>() = name);
    } else if (enumeration() && dataType() == QOXM_STRING && result.type() != QOXM_STRING) {
        // A stored name gives its id. A text that is no enumerator's name is converted as it
        // stands, so "13" still gives 13.
        const int id = enumeration()->lookupId(d_value.as<std::string>().c_str());
        if (id != NO_ID && Convert::toElemRef(result, id) == 0) return;
    }
    // The status is dropped on purpose: a value that doesn't convert leaves the result unset,
    // which for an int is INT_MIN.
    static_cast<void>(Convert::convert(result.data(), result.type(), d_value));
}

std::ostream& AggregateRaw::print(std::ostream& stream, int level, int spacesPerLevel) const {
    // Anything bound, null or not, is printed as an element with the names of its record. Errors
    // and empty views have no element, so they get a line of their own.
    if (d_value.isBound()) return RecordPrintUtil::printElement(stream, d_value, d_recordDef_p, level, spacesPerLevel);
    return Block(stream, level, spacesPerLevel).write(isError() ? "<ERR> " + errorMessage() : "<null aggregate>");
}

bool AggregateRaw::areIdentical(const AggregateRaw& a, const AggregateRaw& b) {
    // The same storage seen as the same type. Two empty views are not identical, though
    // areEquivalent takes them as equal.
    return a.d_value.isBound() && a.dataType() == b.dataType() && a.data() == b.data();
}

bool AggregateRaw::areEquivalent(const AggregateRaw& a, const AggregateRaw& b) {
    if (areIdentical(a, b)) return true;
    // The negations turn the pointers into yes or no: either both views have a record or neither
    // does. The records themselves are compared by content, so that views with separate copies of
    // a schema can be equal.
    if (a.dataType() != b.dataType() || a.isNull() != b.isNull() || !a.d_recordDef_p != !b.d_recordDef_p) return false;
    if (a.d_recordDef_p && !RecordCompareUtil::sameDefinition(*a.d_recordDef_p, *b.d_recordDef_p)) return false;
    // Two nulls of the same type and definition are equal, whatever data lies beneath.
    return a.isNull() || a.d_value.descriptor().areEqual(a.data(), b.data());
}

bool AggregateRaw::isConformant(ConstElemRef element, const RecordDef* record) {
    // A null is judged by its type alone, as there is no content to fit. Without a record anything
    // conforms.
    return !record || (element.isNull() ? record->isConstraintFor(element.storedType())
                                        : RecordFitUtil::fitsExactly(element, *record));
}

}  // namespace Tarnwell::qimm
