// What the element types are in C++, and their unset values: what a null element holds, and what stands for no value
// where there is no nullness.
#pragma once

#include <bit>
#include <concepts>
#include <limits>
#include <string>
#include <vector>

#include "qendfp_decimalutil.h"
#include "qent_datetimetz.h"
#include "qoxm_elemtype.h"

namespace Tarnwell::qoxm {

class Choice;  // also what a CHOICE_ARRAY_ITEM is
class ChoiceArray;
class List;  // also what a ROW is
class Table;

using Decimal64 = qendfp::Decimal_Type64;

// An item of a BOOL_ARRAY, which unlike one of std::vector<bool> has an address.
struct BoolItem {
    bool value = false;
};

// Argument i is the element type i.
template <template <class...> class Template>
using WithAllTypes =
    Template<char, short, int, int64_t, float, double, std::string, qent::Datetime, qent::Date, qent::Time,
             std::vector<char>, std::vector<short>, std::vector<int>, std::vector<int64_t>, std::vector<float>,
             std::vector<double>, std::vector<std::string>, std::vector<qent::Datetime>, std::vector<qent::Date>,
             std::vector<qent::Time>, List, Table, bool, qent::DatetimeTz, qent::DateTz, qent::TimeTz,
             std::vector<BoolItem>, std::vector<qent::DatetimeTz>, std::vector<qent::DateTz>, std::vector<qent::TimeTz>,
             Choice, ChoiceArray, Decimal64, std::vector<Decimal64>>;

template <class... Types>
struct TypeList {
    template <class T>
    static constexpr Type placeOf() {
        constexpr bool isIt[] = {std::same_as<T, Types>...};
        for (int i = 0; i < int(sizeof...(Types)); ++i) {
            if (isIt[i]) return Type(i);
        }
        return QOXM_VOID;
    }

    template <class Function>
    static void forEach(Function function) {
        (function(std::type_identity<Types>()), ...);
    }
};

// VOID for what is no element type.
template <class T>
inline constexpr Type typeOf = WithAllTypes<TypeList>::placeOf<T>();

template <class T>
concept Element = typeOf<T>
!= QOXM_VOID;

template <class T>
concept Scalar = ElemType::isScalarType(typeOf<T>);

template <class T>
T unset() {
    if constexpr (std::same_as<T, short> || std::same_as<T, int> || std::same_as<T, int64_t>) {
        return std::numeric_limits<T>::min();
    } else if constexpr (std::same_as<T, float>) {
        return std::bit_cast<float>(0xA7EC8000);
    } else if constexpr (std::same_as<T, double>) {
        return std::bit_cast<double>(0xBD1B4C4000000000);
    } else if constexpr (std::same_as<T, Decimal64>) {
        return qendfp::DecimalUtil::makeDecimal64(-242'453'626'619'898, -28);
    } else {
        return T();
    }
}

// Calls the visitor with the value as what it is in C++, and returns its result; -1 if the type is no scalar one.
template <class Void, class Visitor>
int visitScalar(Type type, Void* value, Visitor visitor) {
    int result = -1;
    WithAllTypes<TypeList>::forEach([&]<class T>(std::type_identity<T>) {
        if constexpr (Scalar<T>) {
            using Value = std::conditional_t<std::is_const_v<Void>, const T, T>;
            if (type == typeOf<T>) result = visitor(*static_cast<Value*>(value));
        }
    });
    return result;
}

}  // namespace Tarnwell::qoxm
