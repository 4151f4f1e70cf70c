// The types of elements: 34 that a field or an element of a list can have, and three below them for what it can't.
#pragma once

#include <ostream>
#include <vector>

namespace Tarnwell::qoxm {

// Numbers the element types and tells what a number is called, which classes it falls into and
// which type is its array or its item. The questions that ElemType answers all end in of(), which
// finds the type's row in one constant table. That table is indexed by the distance from the first
// enumerator, -3, so the order here and the order there must agree, and a new type needs a row at
// the same place. CHAR is 0 and DECIMAL64_ARRAY is 33; the cells of a list use these numbers too,
// as indices of the types they can hold.
enum Type : int {
    QOXM_CHOICE_ARRAY_ITEM = -3,  // an item of a choice array
    QOXM_ROW,                     // a row of a table
    QOXM_VOID,
    QOXM_CHAR,
    QOXM_SHORT,
    QOXM_INT,
    QOXM_INT64,
    QOXM_FLOAT,
    QOXM_DOUBLE,
    QOXM_STRING,
    QOXM_DATETIME,
    QOXM_DATE,
    QOXM_TIME,
    QOXM_CHAR_ARRAY,
    QOXM_SHORT_ARRAY,
    QOXM_INT_ARRAY,
    QOXM_INT64_ARRAY,
    QOXM_FLOAT_ARRAY,
    QOXM_DOUBLE_ARRAY,
    QOXM_STRING_ARRAY,
    QOXM_DATETIME_ARRAY,
    QOXM_DATE_ARRAY,
    QOXM_TIME_ARRAY,
    QOXM_LIST,
    QOXM_TABLE,
    QOXM_BOOL,
    QOXM_DATETIMETZ,
    QOXM_DATETZ,
    QOXM_TIMETZ,
    QOXM_BOOL_ARRAY,
    QOXM_DATETIMETZ_ARRAY,
    QOXM_DATETZ_ARRAY,
    QOXM_TIMETZ_ARRAY,
    QOXM_CHOICE,
    QOXM_CHOICE_ARRAY,
    QOXM_DECIMAL64,
    QOXM_DECIMAL64_ARRAY,
};

// The types of a row's elements, of a table's columns or of a choice's selections.
using RowLayout = std::vector<Type>;

// Any number may be asked about.
class ElemType {
public:
    static constexpr const char* toAscii(int type) { return of(type).name; }
    static std::ostream& print(std::ostream& stream, int type) { return stream << toAscii(type); }

    // VOID where there is none.
    static constexpr Type toArrayType(int type) { return of(type).arrayType; }
    // Not quite the inverse of toArrayType: ROW and LIST both lead to TABLE, but TABLE leads back
    // to LIST. In the same way CHOICE_ARRAY leads to CHOICE, not to CHOICE_ARRAY_ITEM.
    static constexpr Type fromArrayType(int type) { return of(type).baseType; }

    static constexpr bool isScalarType(int type) { return of(type).classes & SCALAR; }
    static constexpr bool isArrayType(int type) { return of(type).classes & ARRAY; }
    static constexpr bool isAggregateType(int type) { return of(type).classes & AGGREGATE; }
    static constexpr bool isChoiceType(int type) { return of(type).classes & CHOICE; }
    // INT_ARRAY leads to INT, a scalar, so it counts. TABLE leads to LIST and INT leads to VOID,
    // neither of them a scalar, so these don't.
    static constexpr bool isScalarArrayType(int type) { return isScalarType(fromArrayType(type)); }
    static constexpr bool isEnumerableType(int type) { return of(type).classes & ENUMERABLE; }

private:
    // Bits, as a type may be in several classes at once: TABLE is ARRAY | AGGREGATE, 2 + 4 = 6,
    // and VOID is in none.
    enum Class { SCALAR = 1, ARRAY = 2, AGGREGATE = 4, CHOICE = 8, ENUMERABLE = 16 };

    // VOID as arrayType or baseType says that there is no such partner.
    struct Entry {
        const char* name;
        Type arrayType;
        Type baseType;
        int classes;
    };

    static constexpr Entry UNKNOWN = {"(* UNKNOWN *)", QOXM_VOID, QOXM_VOID, 0};
    // Must keep the order of Type without a gap: a row left out would shift the answers for the
    // types after it.
    static constexpr Entry ENTRIES[] = {
        {"CHOICE_ARRAY_ITEM", QOXM_CHOICE_ARRAY, QOXM_VOID, AGGREGATE | CHOICE},
        {"ROW", QOXM_TABLE, QOXM_VOID, AGGREGATE},
        {"VOID", QOXM_VOID, QOXM_VOID, 0},
        {"CHAR", QOXM_CHAR_ARRAY, QOXM_VOID, SCALAR},
        {"SHORT", QOXM_SHORT_ARRAY, QOXM_VOID, SCALAR},
        {"INT", QOXM_INT_ARRAY, QOXM_VOID, SCALAR | ENUMERABLE},
        {"INT64", QOXM_INT64_ARRAY, QOXM_VOID, SCALAR},
        {"FLOAT", QOXM_FLOAT_ARRAY, QOXM_VOID, SCALAR},
        {"DOUBLE", QOXM_DOUBLE_ARRAY, QOXM_VOID, SCALAR},
        {"STRING", QOXM_STRING_ARRAY, QOXM_VOID, SCALAR | ENUMERABLE},
        {"DATETIME", QOXM_DATETIME_ARRAY, QOXM_VOID, SCALAR},
        {"DATE", QOXM_DATE_ARRAY, QOXM_VOID, SCALAR},
        {"TIME", QOXM_TIME_ARRAY, QOXM_VOID, SCALAR},
        {"CHAR_ARRAY", QOXM_VOID, QOXM_CHAR, ARRAY},
        {"SHORT_ARRAY", QOXM_VOID, QOXM_SHORT, ARRAY},
        {"INT_ARRAY", QOXM_VOID, QOXM_INT, ARRAY | ENUMERABLE},
        {"INT64_ARRAY", QOXM_VOID, QOXM_INT64, ARRAY},
        {"FLOAT_ARRAY", QOXM_VOID, QOXM_FLOAT, ARRAY},
        {"DOUBLE_ARRAY", QOXM_VOID, QOXM_DOUBLE, ARRAY},
        {"STRING_ARRAY", QOXM_VOID, QOXM_STRING, ARRAY | ENUMERABLE},
        {"DATETIME_ARRAY", QOXM_VOID, QOXM_DATETIME, ARRAY},
        {"DATE_ARRAY", QOXM_VOID, QOXM_DATE, ARRAY},
        {"TIME_ARRAY", QOXM_VOID, QOXM_TIME, ARRAY},
        {"LIST", QOXM_TABLE, QOXM_VOID, AGGREGATE},
        {"TABLE", QOXM_VOID, QOXM_LIST, ARRAY | AGGREGATE},
        {"BOOL", QOXM_BOOL_ARRAY, QOXM_VOID, SCALAR},
        {"DATETIMETZ", QOXM_DATETIMETZ_ARRAY, QOXM_VOID, SCALAR},
        {"DATETZ", QOXM_DATETZ_ARRAY, QOXM_VOID, SCALAR},
        {"TIMETZ", QOXM_TIMETZ_ARRAY, QOXM_VOID, SCALAR},
        {"BOOL_ARRAY", QOXM_VOID, QOXM_BOOL, ARRAY},
        {"DATETIMETZ_ARRAY", QOXM_VOID, QOXM_DATETIMETZ, ARRAY},
        {"DATETZ_ARRAY", QOXM_VOID, QOXM_DATETZ, ARRAY},
        {"TIMETZ_ARRAY", QOXM_VOID, QOXM_TIMETZ, ARRAY},
        {"CHOICE", QOXM_CHOICE_ARRAY, QOXM_VOID, AGGREGATE | CHOICE},
        {"CHOICE_ARRAY", QOXM_VOID, QOXM_CHOICE, ARRAY | AGGREGATE | CHOICE},
        {"DECIMAL64", QOXM_DECIMAL64_ARRAY, QOXM_VOID, SCALAR},
        {"DECIMAL64_ARRAY", QOXM_VOID, QOXM_DECIMAL64, ARRAY},
    };

    // Checks the range before it forms the index. INT is 2 and found at 2 - -3 = 5, the sixth row;
    // -4 and 34 lie just outside and get UNKNOWN.
    static constexpr const Entry& of(int type) {
        return type < QOXM_CHOICE_ARRAY_ITEM || type > QOXM_DECIMAL64_ARRAY ? UNKNOWN
                                                                            : ENTRIES[type - QOXM_CHOICE_ARRAY_ITEM];
    }
};

}  // namespace Tarnwell::qoxm
