/*
 * Turns a value of one element type into another, choosing the way by the two types. Text is dealt
 * with first, then types that are stored alike are assigned through their descriptor, and the rest
 * must be a pair of scalars, which nested visits hand to convertScalar with their C++ types. The
 * ElemRef overloads wrap this and change the nullness bit only after the value has been stored.
 */
#include "qoxm_convert.h"

#include <algorithm>
#include <sstream>

#include "qenb_numberutil.h"
#include "qenb_stringutil.h"
#include "qoxm_choice.h"
#include "qoxut_iso8601text.h"
#include "qoxut_valuetext.h"

namespace Tarnwell::qoxm {
namespace {

using qenb::NumberUtil;
using qenb::StringUtil;

template <class T>
concept Number = std::is_arithmetic_v<T>;

// The unset values of CHAR and BOOL are also ordinary ones, and unsigned numbers have none.
template <Number T>
bool meansUnset(T value) {
    return std::is_signed_v<T> && !std::same_as<T, char> && value == unset<T>();
}

bool isKnown(Type type) { return type >= QOXM_CHOICE_ARRAY_ITEM && type <= QOXM_DECIMAL64_ARRAY; }

// Between two different scalar types, of which none is STRING.
template <class Target, class Source>
int convertScalar(Target& target, const Source& source) {
    if constexpr (Number<Target> && Number<Source>) {
        if constexpr (std::signed_integral<Target> && std::floating_point<Source>) {
            // A plain cast would be undefined for a value that doesn't fit; truncate gives -3 for
            // -3.9 and, for an INT, INT_MIN for 1e10.
            target = meansUnset(source) ? unset<Target>() : NumberUtil::truncate<Target>(source);
        } else {
            // Unset is mapped and not cast: INT_MIN as a DOUBLE would otherwise become the
            // ordinary number -2147483648. Other integers are cut by the cast, so 70000 gives a
            // SHORT of 70000 - 65536 = 4464.
            target = meansUnset(source) ? unset<Target>() : static_cast<Target>(source);
        }
    } else if constexpr (std::same_as<Target, qent::WithOffset<Source>>) {
        target = {source, 0};
    } else if constexpr (std::same_as<Target, qent::Datetime> && std::same_as<Source, qent::Date>) {
        target = source == unset<Source>() ? unset<Target>() : Target(source);
    } else {
        return -1;
    }
    return 0;
}

std::string_view firstWord(std::string_view text) {
    text = StringUtil::ltrim(text);
    return text.substr(0, std::ranges::find_if(text, StringUtil::isSpace) - text.begin());
}

int readInt64(int64_t* target, std::string_view text) {
    static_cast<void>(qoxut::ParseUtil::skipWhiteSpace(&text));  // an open comment leaves no digit
    int64_t value = 0;
    if (qoxut::ValueText::parseInt64(&text, &value)) return -1;
    // A digit that is still there shows that only part of the number was read, so the text is
    // refused before the target is touched.
    if (!text.empty() && qoxut::ParseUtil::digitValue(text.front(), 10) != -1) return -1;
    *target = value;
    return 0;
}

// The order of the branches counts: CHAR and STRING take the empty text too, so they precede the
// check for it, and BOOL and INT64 precede the general numbers, which would match them as well.
template <class T>
int read(T& target, const char* text) {
    if constexpr (std::same_as<T, char>) {
        target = *text;
    } else if constexpr (std::same_as<T, std::string>) {
        target = text;
    } else if (*text == '\0') {
        return 0;
    } else if constexpr (std::same_as<T, bool>) {
        return StringUtil::parseBool(&target, firstWord(text));
    } else if constexpr (std::same_as<T, int64_t>) {
        return readInt64(&target, text);
    } else if constexpr (Number<T>) {
        char* end = nullptr;
        // SHORT and INT are read with 64 bits and then narrowed: "4294967297" is 2^32 + 1 and
        // gives an INT of 1.
        const T value = std::integral<T> ? T(NumberUtil::strtoll(text, &end, 10)) : T(NumberUtil::strtod(text, &end));
        if (end == text) return -1;
        target = value;
    } else if constexpr (std::same_as<T, Decimal64>) {
        return qendfp::DecimalUtil::parseDecimal64(&target, text);
    } else {
        return qoxut::Iso8601Text::parse(&target, firstWord(text));
    }
    return 0;
}

template <class T>
std::string textOf(const T& value) {
    std::string text;
    // BOOL is exempt because its unset value is an ordinary one that needs a text.
    if (value == unset<T>() && !std::same_as<T, bool>) return text;
    if constexpr (std::same_as<T, char> || std::same_as<T, std::string>) {
        text = value;
    } else if constexpr (std::integral<T>) {
        qoxut::ValueText::formatInt64(&text, value);
    } else if constexpr (std::floating_point<T>) {
        qoxut::ValueText::formatDouble(&text, value);
    } else if constexpr (std::same_as<T, Decimal64>) {
        char digits[32];
        text.assign(digits, qendfp::DecimalUtil::format(digits, sizeof digits, value, {}));
    } else {
        char digits[qoxut::Iso8601Text::MAX_LENGTH];
        text.assign(digits, qoxut::Iso8601Text::generateRaw(digits, value));
    }
    return text;
}

// Only a row or an item can refuse, as its types must stay as they are. Call this with equal
// stored types, which as() asserts.
bool hasTypesFor(ConstElemRef target, ConstElemRef source) {
    if (target.type() == QOXM_ROW) return target.as<List>().hasTypesOf(source.as<List>());
    return target.type() != QOXM_CHOICE_ARRAY_ITEM || target.as<Choice>().canHoldSelectionOf(source.as<Choice>());
}

// The conversion has already run when this is called, as its status is the argument; after a
// failure a null target stays null.
int makeNonNullUnless(int status, ElemRef target) {
    if (status == 0) target.clearNullnessBit();
    return status;
}

}  // namespace

int Convert::convert(void* target, Type targetType, const void* source, Type sourceType) {
    if (!isKnown(targetType) || !isKnown(sourceType)) return -1;
    if (targetType == QOXM_STRING) return toText(static_cast<std::string*>(target), source, sourceType);
    if (sourceType == QOXM_STRING) return fromText(target, targetType, *static_cast<const std::string*>(source));

    if (const ConstElemRef to(target, targetType), from(source, sourceType); to.storedType() == from.storedType()) {
        if (!hasTypesFor(to, from)) return -1;
        to.descriptor().assign(target, source);
        return 0;
    }
    return visitScalar(targetType, target, [&](auto& to) {
        return visitScalar(sourceType, source, [&](const auto& from) { return convertScalar(to, from); });
    });
}

int Convert::convert(std::string* target, long double source) {
    target->clear();
    qoxut::ValueText::formatLongDouble(target, source);
    return 0;
}

int Convert::convert(ElemRef target, ConstElemRef source) {
    const bool isNull = source.isNull();  // first: a source inside the target ends with the conversion
    if (makeNonNullUnless(convert(target.data(), target.type(), source), target)) return -1;
    if (isNull) target.makeNull();
    return 0;
}

int Convert::toElemRef(ElemRef target, const char* text) {
    return makeNonNullUnless(fromText(target.data(), target.type(), text), target);
}

// uint64_t is no element type, so only the target is visited, and a STRING needs its own way
// because convertScalar makes no text.
int Convert::unsignedToElemRef(ElemRef target, uint64_t value) {
    if (target.type() == QOXM_STRING) return toElemRef(target, std::to_string(value));
    return makeNonNullUnless(
        visitScalar(target.type(), target.data(), [&](auto& to) { return convertScalar(to, value); }), target);
}

int Convert::fromText(void* target, Type type, const char* text) {
    return visitScalar(type, target, [&](auto& value) { return read(value, text ? text : ""); });
}

int Convert::fromText(void* target, Type type, const std::string& text) {
    if (type == QOXM_STRING) {
        *static_cast<std::string*>(target) = text;
    } else if (text.empty() && ElemType::isScalarType(type)) {
        // The empty text is what toText writes for an unset scalar, so this makes the way back
        // complete.
        Descriptor::lookup(type).makeUnset(target);
    } else {
        return fromText(target, type, text.c_str());
    }
    return 0;
}

int Convert::toText(std::string* text, const void* source, Type type) {
    if (!isKnown(type) || type == QOXM_VOID) return -1;
    if (ElemType::isScalarType(type)) {
        return visitScalar(type, source, [&](const auto& value) {
            *text = textOf(value);
            return 0;
        });
    }
    std::ostringstream stream;
    // A new stream starts with the global locale, whose decimal point may be a comma.
    stream.imbue(std::locale::classic());
    Descriptor::lookup(type).print(source, stream, 0, -1);
    *text = std::move(stream).str();
    return 0;
}

}  // namespace Tarnwell::qoxm
