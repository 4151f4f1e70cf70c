// Any described type to and from an aggregate whose fields have the ids of its members; names don't count.
//
//     a sequence    LIST, or a row           an array of sequences   TABLE
//     a choice      CHOICE, or an item       an array of choices     CHOICE_ARRAY
//     a scalar      any scalar, converted    an array of scalars     its own array type, or one of integers
//     enumeration   by its names             a customized value      exactly its base type
//
// Writing skips the attributes that the record lacks, and choices without a selection. Reading takes the required
// attributes first, and skips the optional ones that the record lacks, which keep their values.
//
// The result is 0, an ErrorCode, or -1 for a field of the wrong type and a value that the member can't have. Nothing is
// undone after a failure.
#pragma once

#include "qenat_type.h"
#include "qimm_aggregate.h"

namespace Tarnwell::qimm {

[[nodiscard]] int fromAggregate(const qenat::Type& type, void* value, const AggregateRaw& aggregate);
[[nodiscard]] int toAggregate(const AggregateRaw& aggregate, const qenat::Type& type, const void* value);

template <class T>
[[nodiscard]] int fromAggregate(T* value, const AggregateRaw& aggregate) {
    return fromAggregate(qenat::typeOf<T>, value, aggregate);
}

template <class T>
[[nodiscard]] int toAggregate(const AggregateRaw& aggregate, const T& value) {
    return toAggregate(aggregate, qenat::typeOf<T>, &value);
}

// One member, and the field of that id in a record.
struct AggregateUtil {
    [[nodiscard]] static int fromAggregate(const qenat::Type& type, void* member, const AggregateRaw& record, int id);
    [[nodiscard]] static int toAggregate(const AggregateRaw& record, int id, const qenat::Type& type,
                                         const void* member);

    template <class T>
    [[nodiscard]] static int fromAggregate(T* member, const AggregateRaw& record, int id) {
        return fromAggregate(qenat::typeOf<T>, member, record, id);
    }

    template <class T>
    [[nodiscard]] static int toAggregate(const AggregateRaw& record, int id, const T& member) {
        return toAggregate(record, id, qenat::typeOf<T>, &member);
    }

    static int assignString(std::string* result, const AggregateRaw& view) {
        view.loadAsString(result);
        return 0;
    }

    // 0, or the ErrorCode.
    template <class T>
    [[nodiscard]] static int setAggregateValue(const AggregateRaw& view, const T& value) {
        ErrorAttributes error;
        return view.setValue(&error, value) ? error.code : 0;
    }

    // What a field for a member of the type is by nature.
    static qoxm::Type elemTypeFor(const qenat::Type& type);
};

}  // namespace Tarnwell::qimm
