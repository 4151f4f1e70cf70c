// Values of one element type from values of another, and from and to text. What converts:
//
//     a number (CHAR and BOOL too)   to any number: integers keep their low bits, and unset stays unset
//     anything                       to STRING; an unset scalar is the empty text
//     STRING                         to any scalar
//     DATE, TIME, DATETIME           to the same with the offset 0; DATE also to DATETIME
//     anything                       to its own type, a ROW counting as a LIST and a CHOICE_ARRAY_ITEM as a CHOICE;
//                                    into a row or item only what has the types for it
//
// Every function returns 0, or -1 with the target's value as it was. Nothing depends on the locale.
#pragma once

#include "qoxm_elemref.h"

namespace Tarnwell::qoxm {

// Numbers that are no element type, and of which none means "unset".
template <class T>
concept Unsigned = std::unsigned_integral<T> && !Element<T>;

struct Convert {
    [[nodiscard]] static int convert(void* target, Type targetType, const void* source, Type sourceType);
    [[nodiscard]] static int convert(void* target, Type targetType, ConstElemRef source) {
        return convert(target, targetType, source.data(), source.type());
    }
    template <Element Target, Element Source>
    [[nodiscard]] static int convert(Target* target, const Source& source) {
        return convert(target, typeOf<Target>, refTo(source));
    }
    template <Scalar Target>
    [[nodiscard]] static int convert(Target* target, const char* text) {
        return fromText(target, typeOf<Target>, text);
    }
    static int convert(std::string* target, long double source);

    // After a success the target is null exactly if the source is; after a failure, if it was.
    [[nodiscard]] static int convert(ElemRef target, ConstElemRef source);
    [[nodiscard]] static int convert(ElemRef target, const void* source, Type sourceType) {
        return convert(target, ConstElemRef(source, sourceType));
    }
    template <Element T>
    [[nodiscard]] static int toElemRef(ElemRef target, const T& value) {
        return convert(target, refTo(value));
    }
    template <Unsigned T>
    [[nodiscard]] static int toElemRef(ElemRef target, T value) {
        return unsignedToElemRef(target, value);
    }
    [[nodiscard]] static int toElemRef(ElemRef target, const char* text);

    // A number or first word at the start of the text counts, and what follows it doesn't. An empty string gives the
    // unset value, whereas an empty or null C string leaves all but a CHAR or STRING as they are.
    [[nodiscard]] static int fromText(void* target, Type type, const char* text);
    [[nodiscard]] static int fromText(void* target, Type type, const std::string& text);

    // What is no scalar, as it prints on one line.
    [[nodiscard]] static int toText(std::string* text, const void* source, Type type);

private:
    static int unsignedToElemRef(ElemRef target, uint64_t value);
};

}  // namespace Tarnwell::qoxm
