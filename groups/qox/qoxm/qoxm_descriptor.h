// What can be done with a value of which only the address and the element type are known: one constant row of functions
// for each type.
#pragma once

#include <cstddef>

#include "qoxm_elemtype.h"

namespace Tarnwell::qoxm {

class ElemRef;

// What arrays of scalars, tables and choice arrays have in common.
struct ArrayDescriptor {
    int (*length)(const void* array);
    size_t (*capacity)(const void* array);
    void (*reserveCapacity)(void* array, size_t numItems);
    ElemRef (*item)(void* array, int index);
    void (*insertNullItems)(void* array, int index, int count);  // unset ones, where items can't be null
    void (*removeItems)(void* array, int index, int count);
};

struct Descriptor {
    static const Descriptor& lookup(Type type);

    Type elemType;
    // The source may lie inside the target. A row and an item of a choice array keep their types, which the source must
    // have too.
    void (*assign)(void* target, const void* source);
    void (*makeUnset)(void* value);
    bool (*isUnset)(const void* value);
    bool (*areEqual)(const void* left, const void* right);
    std::ostream& (*print)(const void* value, std::ostream& stream, int level, int spacesPerLevel);
    const ArrayDescriptor* array;  // null for what is no array
};

}  // namespace Tarnwell::qoxm
