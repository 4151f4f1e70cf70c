// Described types. A message type is a plain struct with a table of its members beside them:
//
//     struct Reachable {
//         ReachableChoice choice;
//         std::optional<double> priority;
//
//         ATTRIBUTES(Reachable) = {ATTRIBUTE(choice, "Choice", e_UNTAGGED), ATTRIBUTE(priority, e_DECIMAL)};
//     };
//
// The table gives only what the C++ type of a member doesn't say. What can be done with any such value (look-up,
// printing, BER, XML) is an ordinary function over typeOf<Reachable>. A member's id is its place in the table.
#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "qenat_choice.h"
#include "qenat_customized.h"
#include "qenat_formattingmode.h"
#include "qent_datetimetz.h"

namespace Tarnwell::qenat {

enum class Kind : uint8_t {
    // Simple values, for visitSimpleValue().
    BOOL,
    CHAR,
    SHORT,
    UNSIGNED_SHORT,
    INT,
    UNSIGNED_INT,
    INT64,
    UNSIGNED_INT64,
    FLOAT,
    DOUBLE,
    STRING,
    BYTES,  // std::vector<char>; its Type is also that of an array
    DATE_TZ,
    TIME_TZ,
    DATETIME_TZ,

    ENUMERATION,
    CUSTOMIZED,
    NULLABLE,  // std::optional
    ARRAY,     // std::vector
    CHOICE,
    SEQUENCE
};

// What a table says of a member beside its formatting mode.
enum Mark : int {
    MAY_LACK = 0x1000000,       // an aggregate need not have this single value or array
    SECRET = 0x2000000,         // prints as ***
    PRINTS_LENGTH = 0x4000000,  // a string, of which only the length may be seen
    MARK_MASK = 0x7000000
};

enum class PrintLayout : uint8_t {
    NORMAL,
    CAPITALIZED  // names with a capital first letter, strings without quotes, bools as numbers
};

struct Type;

// An attribute of a sequence, or a selection of a choice.
struct Member {
    std::string_view name;       // in the schema
    std::string_view printName;  // in C++
    const Type* type;
    int formattingMode;
    int marks;
    void* (*address)(void* sequence);  // null for selections

    void* get(void* sequence) const { return address(sequence); }
    const void* get(const void* sequence) const { return address(const_cast<void*>(sequence)); }
};

// The functions take the address of a value of the type.
struct Type {
    Kind kind;
    PrintLayout printLayout = PrintLayout::NORMAL;
    size_t size;                                         // of the value in bytes, without what it owns
    std::string_view name = {};                          // of a sequence or choice
    std::span<const Member> members = {};                // attributes of a sequence, selections of a choice
    std::span<const std::string_view> enumerators = {};  // names of the values 0, 1, 2 ...
    const Type* item = nullptr;                          // of an array or nullable value; the base of a customized type

    // The length of an array; 1 where a nullable value is present, else 0; a choice's selection id; an enumerator.
    int (*state)(const void* value) = nullptr;
    // A new last item of an array; a present, default value; a fresh selection; an enumerator. Null where there is no
    // such selection or enumerator.
    void* (*make)(void* value, int id) = nullptr;
    // An array without items, a null value, a choice without selection.
    void (*clear)(void* value) = nullptr;
    // Drops an array's items beyond the length.
    void (*shorten)(void* value, int length) = nullptr;
    // An array's item, what a nullable value or choice holds, or the base value of a customized type.
    void* (*address)(void* value, int index) = nullptr;
    // Gives a customized type a value of its base type; -1, and no change, where it refuses it.
    int (*assign)(void* value, const void* base) = nullptr;

    void* get(void* value, int index = 0) const { return address(value, index); }
    const void* get(const void* value, int index = 0) const { return address(const_cast<void*>(value), index); }
};

template <class T>
consteval Type describe();

template <class T>
inline constexpr Type typeOf = describe<T>();

// The attribute or selection of that name or id, or null. The selections of an untagged choice, in any letter case,
// lead to the attribute that holds the choice.
const Member* lookupMember(const Type& type, std::string_view name);
const Member* lookupMember(const Type& type, int id);
const Member* lookupMemberInAnyCase(const Type& type, std::string_view name);  // for records that people write

// Choices: the name of the current selection in the schema.
template <class C>
std::string_view selectionName(const C& choice) {
    const Member* selection = lookupMember(typeOf<C>, choice.selectionId());
    return selection ? selection->name : "(* UNDEFINED *)";
}

// Gives the selection its default value; SELECTION_ID_UNDEFINED resets the choice. -1, and no change, where there is no
// such selection.
template <class C>
[[nodiscard]] int makeSelection(C* choice, int id) {
    if (id != SELECTION_ID_UNDEFINED) return choice->make(id) ? 0 : -1;
    choice->reset();
    return 0;
}
template <class C>
[[nodiscard]] int makeSelection(C* choice, std::string_view name) {
    const Member* selection = lookupMember(typeOf<C>, name);
    return selection ? makeSelection(choice, static_cast<int>(selection - C::MEMBERS)) : -1;
}

// Enumerations: a function enumerators(E) beside each gives the names of its values 0, 1, 2 ...
template <class E>
std::string_view toString(E value) {
    const auto names = typeOf<E>.enumerators;
    const auto index = static_cast<size_t>(value);
    return index < names.size() ? names[index] : std::string_view();
}

// -1, and no change, where there is no such enumerator.
template <class E>
[[nodiscard]] int fromInt(E* result, int number) {
    return typeOf<E>.make(result, number) ? 0 : -1;
}
template <class E>
[[nodiscard]] int fromString(E* result, std::string_view name) {
    const auto names = typeOf<E>.enumerators;
    return fromInt(result, static_cast<int>(std::ranges::find(names, name) - names.begin()));
}

// Calls the visitor with the value as what it is in C++: bool&, int&, std::string& ... (const where `value` is).
template <class Void, class Visitor>
decltype(auto) visitSimpleValue(Kind kind, Void* value, Visitor&& visitor);

// What follows serves the tables.

template <class T>
struct Container {
    static constexpr Kind kind = Kind::SEQUENCE;
};
template <class T>
struct Container<std::vector<T>> {
    static constexpr Kind kind = Kind::ARRAY;
    using Item = T;
};
template <class T>
struct Container<std::optional<T>> {
    static constexpr Kind kind = Kind::NULLABLE;
    using Item = T;
};

template <class T>
consteval Kind kindOf() {
    if (std::is_same_v<T, bool>) return Kind::BOOL;
    if (std::is_same_v<T, char>) return Kind::CHAR;
    if (std::is_same_v<T, short>) return Kind::SHORT;
    if (std::is_same_v<T, unsigned short>) return Kind::UNSIGNED_SHORT;
    if (std::is_same_v<T, int>) return Kind::INT;
    if (std::is_same_v<T, unsigned int>) return Kind::UNSIGNED_INT;
    if (std::is_same_v<T, int64_t>) return Kind::INT64;
    if (std::is_same_v<T, uint64_t>) return Kind::UNSIGNED_INT64;
    if (std::is_same_v<T, float>) return Kind::FLOAT;
    if (std::is_same_v<T, double>) return Kind::DOUBLE;
    if (std::is_same_v<T, std::string>) return Kind::STRING;
    if (std::is_same_v<T, std::vector<char>>) return Kind::BYTES;
    if (std::is_same_v<T, qent::DateTz>) return Kind::DATE_TZ;
    if (std::is_same_v<T, qent::TimeTz>) return Kind::TIME_TZ;
    if (std::is_same_v<T, qent::DatetimeTz>) return Kind::DATETIME_TZ;
    if (std::is_enum_v<T>) return Kind::ENUMERATION;
    if constexpr (requires { &T::validate; }) return Kind::CUSTOMIZED;
    if constexpr (requires { &T::selectionId; }) return Kind::CHOICE;
    return Container<T>::kind;
}

template <class E>
inline constexpr auto enumeratorNames = enumerators(E());

template <class T>
consteval Type describe() {
    constexpr Kind kind = kindOf<T>();
    Type type{.kind = kind, .size = sizeof(T)};
    if constexpr (kind == Kind::ENUMERATION) {
        type.enumerators = enumeratorNames<T>;
        type.state = [](const void* value) { return static_cast<int>(*static_cast<const T*>(value)); };
        type.make = [](void* value, int id) -> void* {
            if (id < 0 || id >= std::ssize(enumeratorNames<T>)) return nullptr;
            *static_cast<T*>(value) = static_cast<T>(id);
            return value;
        };
    } else if constexpr (kind == Kind::CUSTOMIZED) {
        using Base = typename T::Base;
        type.item = &typeOf<Base>;
        type.address = [](void* value, int) -> void* { return const_cast<Base*>(&static_cast<T*>(value)->value()); };
        type.assign = [](void* value, const void* base) {
            return static_cast<T*>(value)->set(*static_cast<const Base*>(base));
        };
    } else if constexpr (kind == Kind::NULLABLE) {
        type.item = &typeOf<typename Container<T>::Item>;
        type.state = [](const void* value) { return static_cast<int>(static_cast<const T*>(value)->has_value()); };
        type.make = [](void* value, int) -> void* { return &static_cast<T*>(value)->emplace(); };
        type.clear = [](void* value) { static_cast<T*>(value)->reset(); };
        type.address = [](void* value, int) -> void* { return &**static_cast<T*>(value); };
    } else if constexpr (kind == Kind::ARRAY || kind == Kind::BYTES) {
        type.item = &typeOf<typename Container<T>::Item>;
        type.state = [](const void* value) { return static_cast<int>(static_cast<const T*>(value)->size()); };
        type.make = [](void* value, int) -> void* { return &static_cast<T*>(value)->emplace_back(); };
        type.clear = [](void* value) { static_cast<T*>(value)->clear(); };
        type.shorten = [](void* value, int length) {
            for (T& items = *static_cast<T*>(value); std::ssize(items) > length;) items.pop_back();
        };
        type.address = [](void* value, int index) -> void* { return &(*static_cast<T*>(value))[index]; };
    } else if constexpr (kind == Kind::CHOICE) {
        type.name = T::CLASS_NAME;
        type.members = T::MEMBERS;
        type.printLayout = T::PRINT_LAYOUT;
        type.state = [](const void* value) { return static_cast<const T*>(value)->selectionId(); };
        type.make = [](void* value, int id) { return static_cast<T*>(value)->make(id); };
        type.clear = [](void* value) { static_cast<T*>(value)->reset(); };
        type.address = [](void* value, int) { return static_cast<T*>(value)->selection(); };
    } else if constexpr (kind == Kind::SEQUENCE && !std::is_empty_v<T>) {
        type.name = T::CLASS_NAME;
        type.members = T::MEMBERS;
        type.printLayout = T::PRINT_LAYOUT;
    } else if constexpr (requires { T::CLASS_NAME; }) {
        type.name = T::CLASS_NAME;
    }
    return type;
}

// What the type says of its text form: that of an array or optional value is that of its items.
constexpr int naturalFormattingMode(const Type& type) {
    switch (type.kind) {
        case Kind::ARRAY:
        case Kind::NULLABLE:
        case Kind::CUSTOMIZED:
            return naturalFormattingMode(*type.item);
        case Kind::BOOL:
        case Kind::STRING:
            return FormattingMode::e_TEXT;
        case Kind::BYTES:
            return FormattingMode::e_HEX;
        default:
            return type.kind >= Kind::CHAR && type.kind <= Kind::UNSIGNED_INT64 ? FormattingMode::e_DECIMAL
                                                                                : FormattingMode::e_DEFAULT;
    }
}

template <class T>
consteval Member member(std::string_view printName, std::string_view name, int marks, void* (*address)(void*)) {
    const int form =
        marks & FormattingMode::e_TYPE_MASK ? marks & FormattingMode::e_TYPE_MASK : naturalFormattingMode(typeOf<T>);
    return {name, printName, &typeOf<T>, form | (marks & FormattingMode::e_FLAG_MASK), marks & MARK_MASK, address};
}

template <class Class, class T>
T attributeType(T Class::*);

template <class Class, auto attribute>
consteval Member describeAttribute(std::string_view printName, std::string_view name,
                                   std::convertible_to<int> auto... marks) {
    return member<decltype(attributeType(attribute))>(
        printName, name, (0 | ... | int{marks}),
        [](void* sequence) -> void* { return &(static_cast<Class*>(sequence)->*attribute); });
}
template <class Class, auto attribute>
consteval Member describeAttribute(std::string_view name, std::convertible_to<int> auto... marks) {
    return describeAttribute<Class, attribute>(name, name, marks...);
}

template <class T>
consteval Member describeSelection(std::string_view printName, std::string_view name,
                                   std::convertible_to<int> auto... marks) {
    return member<T>(printName, name, (0 | ... | int{marks}), nullptr);
}
template <class T>
consteval Member describeSelection(std::string_view name, std::convertible_to<int> auto... marks) {
    return describeSelection<T>(name, name, marks...);
}

template <class Void, class Visitor>
decltype(auto) visitSimpleValue(Kind kind, Void* value, Visitor&& visitor) {
    const auto visit = [&]<class T>(std::type_identity<T>) -> decltype(auto) {
        return visitor(*static_cast<std::conditional_t<std::is_const_v<Void>, const T, T>*>(value));
    };
    switch (kind) {
        case Kind::BOOL:
            return visit(std::type_identity<bool>());
        case Kind::CHAR:
            return visit(std::type_identity<char>());
        case Kind::SHORT:
            return visit(std::type_identity<short>());
        case Kind::UNSIGNED_SHORT:
            return visit(std::type_identity<unsigned short>());
        case Kind::INT:
            return visit(std::type_identity<int>());
        case Kind::UNSIGNED_INT:
            return visit(std::type_identity<unsigned int>());
        case Kind::INT64:
            return visit(std::type_identity<int64_t>());
        case Kind::UNSIGNED_INT64:
            return visit(std::type_identity<uint64_t>());
        case Kind::FLOAT:
            return visit(std::type_identity<float>());
        case Kind::DOUBLE:
            return visit(std::type_identity<double>());
        case Kind::STRING:
            return visit(std::type_identity<std::string>());
        case Kind::BYTES:
            return visit(std::type_identity<std::vector<char>>());
        case Kind::DATE_TZ:
            return visit(std::type_identity<qent::DateTz>());
        case Kind::TIME_TZ:
            return visit(std::type_identity<qent::TimeTz>());
        default:
            return visit(std::type_identity<qent::DatetimeTz>());
    }
}

}  // namespace Tarnwell::qenat

#define DESCRIPTION(Class, layout)                                               \
    using Self = Class;                                                          \
    using enum ::Tarnwell::qenat::FormattingMode::Value;                         \
    using enum ::Tarnwell::qenat::Mark;                                          \
    static constexpr std::string_view CLASS_NAME = #Class;                       \
    static constexpr auto PRINT_LAYOUT = ::Tarnwell::qenat::PrintLayout::layout; \
    static constexpr ::Tarnwell::qenat::Member MEMBERS[]

#define ATTRIBUTES(Class) DESCRIPTION(Class, NORMAL)
#define NO_ATTRIBUTES(Class) static constexpr std::string_view CLASS_NAME = #Class
#define SELECTIONS(Class) DESCRIPTION(Class, NORMAL)
#define CAPITALIZED_ATTRIBUTES(Class) DESCRIPTION(Class, CAPITALIZED)
#define CAPITALIZED_SELECTIONS(Class) DESCRIPTION(Class, CAPITALIZED)

// The member, then the schema's name where it differs, then formatting modes and marks.
#define ATTRIBUTE(member, ...) \
    ::Tarnwell::qenat::describeAttribute<Self, &Self::member>(#member __VA_OPT__(, ) __VA_ARGS__)
#define SELECTION(id, ...) ::Tarnwell::qenat::describeSelection<Selection<id>>(#id __VA_OPT__(, ) __VA_ARGS__)
