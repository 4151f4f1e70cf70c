// A view of one value in data that a schema describes: a list, table or choice, or any field, row, item or selection
// reached from it. It owns nothing, and is valid until a container above it gains or loses something.
//
// What can fail returns 0, or -1 with the reason in the error record. A constant view still changes the data. Whatever
// a descent passes is not null afterwards: the top level, and rows and items unless their field is nillable.
#pragma once

#include <initializer_list>

#include "qimm_errorattributes.h"
#include "qoxm_convert.h"
#include "qoxm_schema.h"

namespace Tarnwell::qimm {

// One step of a path: the name of a field, or the index of an item. Or none, which ends the path.
struct FieldSelector {
    enum Kind { e_NONE, e_NAME, e_INDEX };

    FieldSelector() = default;
    FieldSelector(const char* fieldName) : kind(e_NAME), name(fieldName) {}
    FieldSelector(const std::string& fieldName) : FieldSelector(fieldName.c_str()) {}
    FieldSelector(int itemIndex) : kind(e_INDEX), index(itemIndex) {}

    Kind kind = e_NONE;
    const char* name = nullptr;
    int index = 0;
};

class AggregateRaw {
public:
    using Error = ErrorAttributes;

    AggregateRaw() = default;  // empty
    // The value and its nullness as a top level, perhaps with the record that it follows.
    explicit AggregateRaw(qoxm::ElemRef value, const qoxm::RecordDef* record = nullptr);
    explicit AggregateRaw(Error* error) : d_value(error, qoxm::QOXM_VOID) {}

    void reset() { *this = {}; }
    void swap(AggregateRaw& other) noexcept { std::swap(*this, other); }
    void clearParent();

    qoxm::Type dataType() const { return d_value.type(); }  // VOID for empty views and errors
    void* data() const { return d_value.data(); }
    qoxm::ElemRef asElemRef() const { return isError() ? qoxm::ElemRef() : d_value; }

    // Null where there is none.
    const qoxm::Schema* schema() const { return d_schema_p; }
    const qoxm::RecordDef* recordDef() const { return d_recordDef_p; }
    const qoxm::FieldDef* fieldDef() const { return d_fieldDef_p; }
    const qoxm::EnumerationDef* enumeration() const {
        return d_fieldDef_p ? d_fieldDef_p->enumerationConstraint() : nullptr;
    }

    // VOID, null and -1 at the top level.
    qoxm::Type parentType() const { return d_parentType; }
    void* parentData() const { return d_parentData_p; }
    int indexInParent() const { return d_indexInParent; }

    bool isError() const { return dataType() == qoxm::QOXM_VOID && data(); }
    int errorCode() const { return isError() ? static_cast<const Error*>(data())->code : 0; }
    std::string errorMessage() const { return isError() ? static_cast<const Error*>(data())->description : ""; }

    // A table of one anonymous scalar column, whose items are its elements: an array of scalars that can be null.
    bool isScalarArrayTable() const;

    // Fields. A name is also found inside anonymous fields; no name, NO_ID or a negative index is a choice's selection.
    // The descents move this view; the others leave it, and give their result as far as they got.

    [[nodiscard]] int descendIntoArrayItem(Error* error, int index, bool makeNonNull);
    [[nodiscard]] int descendIntoFieldByIndex(Error* error, int index);
    [[nodiscard]] int descendIntoFieldById(Error* error, int id);
    [[nodiscard]] int descendIntoFieldByName(Error* error, const char* name) {
        return descendByName(error, name ? name : "", nullptr);
    }
    [[nodiscard]] int descendIntoField(Error* error, FieldSelector selector, bool makeNonNull);  // 1 for no selector

    [[nodiscard]] int getField(AggregateRaw* result, Error* error, bool makeNonNull,
                               std::initializer_list<FieldSelector> path) const;
    [[nodiscard]] int fieldByIndex(AggregateRaw* result, Error* error, int index) const {
        return (*result = *this).descendIntoFieldByIndex(error, index);
    }
    [[nodiscard]] int fieldById(AggregateRaw* result, Error* error, int id) const {
        return (*result = *this).descendIntoFieldById(error, id);
    }
    [[nodiscard]] int anonymousField(AggregateRaw* result, Error* error, int index) const;
    [[nodiscard]] int anonymousField(AggregateRaw* result, Error* error) const;  // the only one

    // The caller is the operation that a message names.
    [[nodiscard]] int findFieldIndexByName(int* index, Error* error, const char* name, const char* caller,
                                           const qoxm::RecordPath* outer = nullptr) const;
    [[nodiscard]] int findFieldIndexById(int* index, Error* error, int id, const char* caller) const;

    bool hasField(std::string_view name) const { return hasFields() && d_recordDef_p->fieldIndexExtended(name) >= 0; }
    bool hasFieldById(int id) const { return hasFields() && d_recordDef_p->fieldIndex(id) >= 0; }
    bool hasFieldByIndex(int index) const { return hasFields() && index >= 0 && index < d_recordDef_p->numFields(); }

    // Choices. A record whose only anonymous field is or leads to a choice stands for that choice.

    [[nodiscard]] int findUnambiguousChoice(AggregateRaw* result, Error* error, const char* caller) const;

    int numSelections() const;     // or an error code
    int selectorIndex() const;     // -1 without a selection; or an error code
    int selectorId() const;        // NO_ID without a selection
    const char* selector() const;  // empty without a selection; null for an anonymous one

    // The result is the new selection, which is not null but for the raw form's; an empty view where none is made.
    [[nodiscard]] int makeSelection(AggregateRaw* result, Error* error, const char* name) const;
    [[nodiscard]] int makeSelectionById(AggregateRaw* result, Error* error, int id) const;
    [[nodiscard]] int makeSelectionByIndex(AggregateRaw* result, Error* error, int index) const;
    [[nodiscard]] int makeSelectionByIndexRaw(AggregateRaw* result, Error* error, int index) const;

    // Nullness.

    bool isNullable() const { return !qoxm::ElemType::isScalarArrayType(d_parentType); }
    bool isNull() const;
    void makeNull() const { d_value.makeNull(); }
    void makeValue() const;  // of what is null: a scalar takes its default, a container is made after its record
    void resetToDefault() const;

    // Arrays: of scalars, tables and choice arrays. What inserts makes the array non-null. A negative index appends to
    // an array of scalars.

    int length() const;  // also of a list or row; else an error code
    [[nodiscard]] int capacity(size_t* numItems, Error* error) const;
    [[nodiscard]] int reserveCapacity(Error* error, size_t numItems) const;

    [[nodiscard]] int insertItems(Error* error, int index, int count) const;  // with their defaults
    [[nodiscard]] int insertNullItems(Error* error, int index, int count) const;
    [[nodiscard]] int insertNullItem(AggregateRaw* result, Error* error, int index) const;
    [[nodiscard]] int removeItems(Error* error, int index, int count) const;
    [[nodiscard]] int resize(Error* error, int newLength) const;

    // Values, converted as qoxm::Convert does. A field with an enumeration takes and gives its ids and its names.

    // A scalar, an unsigned number or a C string. The value is not null afterwards.
    template <class T>
    [[nodiscard]] int setValue(Error* error, const T& value) const;

    // Only for a scalar with an enumeration. No name and NO_ID store the unset value.
    [[nodiscard]] int setEnumeratorName(Error* error, const char* name) const;
    [[nodiscard]] int setEnumeratorId(Error* error, int id) const;
    [[nodiscard]] int setEnumeratorFromElemRef(Error* error, qoxm::ConstElemRef source) const;

    // The unset value for what doesn't convert.
    template <qoxm::Scalar T>
    T convertScalar() const {
        T result = qoxm::unset<T>();
        convertInto(qoxm::refTo(result));
        return result;
    }
    char convertToChar() const { return convertScalar<char>(); }
    int asInt() const { return convertScalar<int>(); }
    std::string asString() const { return convertScalar<std::string>(); }
    void loadAsString(std::string* result) const { *result = asString(); }

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

    // Views of the same value; and of equal values with the same definitions.
    static bool areIdentical(const AggregateRaw& a, const AggregateRaw& b);
    static bool areEquivalent(const AggregateRaw& a, const AggregateRaw& b);

    static bool isConformant(qoxm::ConstElemRef element, const qoxm::RecordDef* record);

protected:
    // The same definitions for a copy of the value, which is a top level.
    void moveTo(qoxm::ElemRef copy);
    // The same value with the definitions of a copy of the schema.
    void moveTo(const qoxm::Schema& copy);

private:
    const qoxm::ArrayDescriptor* array() const { return d_value.descriptor().array; }
    bool hasFields() const { return d_recordDef_p && !array(); }
    bool isChoice() const { return d_value.storedType() == qoxm::QOXM_CHOICE; }
    bool isNillable() const;

    void enter(qoxm::ElemRef child, int index);
    void enterField(qoxm::ElemRef child, int index);
    int descendByName(Error* error, const char* name, const qoxm::RecordPath* outer);
    int selectByName(Error* error, const char* name, const qoxm::RecordPath* outer, bool* hasSelected);
    template <class... Pieces>
    int checkHasRecord(Error* error, const char* caller, const Pieces&... field) const;

    int checkTakesScalar(Error* error) const;
    void storeEnumerator(int id) const;
    void convertInto(qoxm::ElemRef result) const;

    qoxm::ElemRef d_value;  // of an error: VOID, with the address of its record
    const qoxm::Schema* d_schema_p = nullptr;
    const qoxm::RecordDef* d_recordDef_p = nullptr;
    const qoxm::FieldDef* d_fieldDef_p = nullptr;  // for items, that of their array
    void* d_parentData_p = nullptr;
    qoxm::Type d_parentType = qoxm::QOXM_VOID;
    int d_indexInParent = -1;
};

template <class T>
int AggregateRaw::setValue(Error* error, const T& value) const {
    if (checkTakesScalar(error)) return -1;
    const bool isEnumerator = enumeration() && !array();
    qoxm::Type source = qoxm::typeOf<T>;
    if constexpr (qoxm::Scalar<T>) {
        if (isEnumerator) return setEnumeratorFromElemRef(error, qoxm::refTo(value));
    } else if constexpr (qoxm::Unsigned<T>) {
        if (isEnumerator) return setEnumeratorId(error, static_cast<int>(value));
        source = qoxm::typeOf<std::make_signed_t<T>>;
    } else {
        if (isEnumerator) return setEnumeratorName(error, value);
        source = qoxm::QOXM_LIST;  // the name that these messages have for a C string
    }
    if (qoxm::Convert::toElemRef(d_value, value) == 0) return 0;
    return error->fail(ErrorCode::e_BAD_CONVERSION, "Invalid conversion when setting ", dataType(), " value from ",
                       source, " value");
}

}  // namespace Tarnwell::qimm
