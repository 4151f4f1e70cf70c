/*
 * Builds the constant table behind Descriptor::lookup, in which each element type has a row of
 * plain functions that cast an untyped address back to the C++ type and act on it. Whole serves
 * the types whose own operators do the work; the other operation structs derive from it or stand
 * in for it where arrays, rows, choice items and VOID behave differently. describe() gathers the
 * functions of one type, and Descriptors lines up the results by type number, so that a lookup is
 * a mere index.
 */
#include "qoxm_descriptor.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "qenb_print.h"
#include "qendfp_decimalnumput.h"
#include "qors_assert.h"
#include "qoxm_block.h"
#include "qoxm_choice.h"
#include "qoxm_table.h"

namespace Tarnwell::qoxm {
namespace {

// Nothing checks this cast: the address must be that of a value of the type whose descriptor was
// looked up.
template <class T>
T& as(void* value) {
    return *static_cast<T*>(value);
}
template <class T>
const T& as(const void* value) {
    return *static_cast<const T*>(value);
}

// Scalars and the four containers; the rest differs from them.
template <class T>
struct Whole {
    static void assign(void* target, const void* source) { as<T>(target) = as<T>(source); }
    static void makeUnset(void* value) { as<T>(value) = unset<T>(); }
    static bool isUnset(const void* value) { return as<T>(value) == unset<T>(); }
    static bool areEqual(const void* left, const void* right) { return as<T>(left) == as<T>(right); }
    static std::ostream& print(const void* value, std::ostream& stream, int level, int spacesPerLevel) {
        return qenb::PrintMethods::print(stream, as<T>(value), level, spacesPerLevel);
    }
};

template <class T>
struct Operations : Whole<T> {};

// Base is the type that an item counts as, which differs from the stored one only for BOOL. A
// std::vector of bool couldn't give the address that item() needs.
template <class Item>
struct Operations<std::vector<Item>> {
    using Array = std::vector<Item>;
    using Base = std::conditional_t<std::same_as<Item, BoolItem>, bool, Item>;

    static void assign(void* target, const void* source) { as<Array>(target) = as<Array>(source); }
    static void makeUnset(void* array) { as<Array>(array).clear(); }
    static bool isUnset(const void* array) { return as<Array>(array).empty(); }

    // Numbers by their bits: a NaN equals itself, and 0.0 is not -0.0.
    static bool areEqual(const void* left, const void* right) {
        const Array &a = as<Array>(left), &b = as<Array>(right);
        if constexpr (std::is_arithmetic_v<Base>) {
            // The test for empty arrays comes first because data() may then be null, which memcmp
            // must not get.
            return a.size() == b.size() && (a.empty() || std::memcmp(a.data(), b.data(), a.size() * sizeof(Item)) == 0);
        } else {
            return a == b;
        }
    }

    static std::ostream& print(const void* array, std::ostream& stream, int level, int spacesPerLevel) {
        if constexpr (std::same_as<Item, char>) {
            return qenb::PrintMethods::print(stream, as<Array>(array), level, spacesPerLevel);
        } else {
            const Block block(stream, level, spacesPerLevel);
            block.write("[");
            for (const Item& item : as<Array>(array))
                Whole<Base>::print(&item, stream, block.innerLevel(), block.spacesPerLevel());
            return block.close("]");
        }
    }

    static int length(const void* array) { return int(as<Array>(array).size()); }
    static size_t capacity(const void* array) { return as<Array>(array).capacity(); }
    static void reserveCapacity(void* array, size_t numItems) { as<Array>(array).reserve(numItems); }
    // Without a nullness word the item is never null, and makeNull() on it just stores the unset
    // value.
    static ElemRef item(void* array, int index) { return {&as<Array>(array)[index], typeOf<Base>}; }
    static void insertNullItems(void* array, int index, int count) {
        as<Array>(array).insert(as<Array>(array).begin() + index, count, unset<Item>());
    }
    static void removeItems(void* array, int index, int count) {
        const auto first = as<Array>(array).begin() + index;
        as<Array>(array).erase(first, first + count);
    }
};

template <class Array>
requires std::same_as<Array, Table> || std::same_as<Array, ChoiceArray>
struct Operations<Array> : Whole<Array> {
    static int length(const void* array) { return as<Array>(array).length(); }
    static size_t capacity(const void* array) { return as<Array>(array).capacity(); }
    static void reserveCapacity(void* array, size_t numItems) { as<Array>(array).reserveCapacity(numItems); }
    static ElemRef item(void* array, int index) { return as<Array>(array)[index]; }
    static void insertNullItems(void* array, int index, int count) { as<Array>(array).insertNullItems(index, count); }
    static void removeItems(void* array, int index, int count) { as<Array>(array).removeItems(index, count); }
};

// Replaces the steps that could touch the types: a row takes over values only, and counts as unset
// when none of its values is non-null.
struct RowOperations : Whole<List> {
    static void assign(void* target, const void* source) { as<List>(target).replaceValues(as<List>(source)); }
    static void makeUnset(void* row) { as<List>(row).makeAllNull(); }
    static bool isUnset(const void* row) { return !as<List>(row).isAnyNonNull(); }
};

// Choice's own assignment replaces the types too, so an item goes through assignSelection().
// makeUnset leaves no selection, but a selection that is null counts as unset as well.
struct ItemOperations : Whole<Choice> {
    static void assign(void* target, const void* source) { as<Choice>(target).assignSelection(as<Choice>(source)); }
    static void makeUnset(void* item) { as<Choice>(item).reset(); }
    static bool isUnset(const void* item) { return as<Choice>(item).isSelectionNull(); }
    static std::ostream& print(const void* item, std::ostream& stream, int level, int spacesPerLevel) {
        return as<Choice>(item).printSelection(stream, level, spacesPerLevel);
    }
};

// An unbound reference has type VOID and a null address, so none of these functions looks at the
// address.
struct VoidOperations {
    static void assign(void*, const void*) {}
    static void makeUnset(void*) {}
    static bool isUnset(const void*) { return true; }
    static bool areEqual(const void*, const void*) { return true; }
    static std::ostream& print(const void*, std::ostream& stream, int, int spacesPerLevel) {
        return stream << (spacesPerLevel < 0 ? "<Void>" : "<Void>\n");
    }
};

template <class Of>
constexpr ArrayDescriptor ARRAY = {Of::length, Of::capacity,        Of::reserveCapacity,
                                   Of::item,   Of::insertNullItems, Of::removeItems};

template <class Of, Type TYPE>
constexpr Descriptor describe() {
    Descriptor descriptor{TYPE, Of::assign, Of::makeUnset, Of::isUnset, Of::areEqual, Of::print, nullptr};
    // The branch is discarded for other types at compile time, since ARRAY would need functions
    // such as length that their operations don't have.
    if constexpr (ElemType::isArrayType(TYPE)) descriptor.array = &ARRAY<Of>;
    return descriptor;
}

template <class... Types>
struct Descriptors {
    // The position is the type number less that of CHOICE_ARRAY_ITEM, so these three entries come
    // first and the Types must follow in the order of their numbers. A type out of place would get
    // the functions of another.
    static constexpr Descriptor ALL[] = {describe<ItemOperations, QOXM_CHOICE_ARRAY_ITEM>(),
                                         describe<RowOperations, QOXM_ROW>(), describe<VoidOperations, QOXM_VOID>(),
                                         describe<Operations<Types>, typeOf<Types>>()...};
};

}  // namespace

const Descriptor& Descriptor::lookup(Type type) {
    QORS_ASSERT(type >= QOXM_CHOICE_ARRAY_ITEM && type <= QOXM_DECIMAL64_ARRAY);
    return WithAllTypes<Descriptors>::ALL[type - QOXM_CHOICE_ARRAY_ITEM];
}

}  // namespace Tarnwell::qoxm
