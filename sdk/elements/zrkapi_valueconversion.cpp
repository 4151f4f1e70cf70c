#include "zrkapi_valueconversion.h"

#include <algorithm>
#include <charconv>
#include <concepts>
#include <limits>
#include <ostream>

#include "qenb_numberutil.h"
#include "qenb_stringutil.h"
#include "zrkapi_datetimetextutil.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_textconversionutil.h"

namespace Tarnwell {
namespace {

// What values are converted for. Conversions list their uses as a sum.
enum Use { SET = 1, DECODE = 2, READ = 4, ENTER = SET | DECODE, ALL = ENTER | READ };

struct DataType {
    int number = 0;
    size_t kept = 0;             // the alternative that its elements keep; 0 where they never have a value
    const char* word = nullptr;  // in errors
    // For each alternative, the uses in which it becomes this data type.
    char uses[std::variant_size_v<Value::Base>] = {};
};

constexpr DataType s_datatypes[] = {
    // -, bool, char, int32, int64, float, double, text, datetime, Name, constant
    {},
    {ZRKAPI_DATATYPE_BOOL, placeOf<bool>(), "Bool", {0, ALL, ALL, 0, 0, 0, 0, ENTER}},
    {ZRKAPI_DATATYPE_CHAR, placeOf<char>(), "Char", {0, READ, ALL, 0, 0, 0, 0, ENTER}},
    {ZRKAPI_DATATYPE_BYTE, placeOf<char>(), nullptr, {0, 0, DECODE, 0, 0, 0, 0, DECODE}},
    {ZRKAPI_DATATYPE_INT32, placeOf<int32_t>(), "Int32", {0, 0, ALL, ALL, ENTER, ALL, ALL, ENTER}},
    {ZRKAPI_DATATYPE_INT64, placeOf<int64_t>(), "Int64", {0, 0, ALL, ALL, ALL, ALL, ALL, ENTER}},
    {ZRKAPI_DATATYPE_FLOAT32, placeOf<float>(), "Float32", {0, 0, ALL, ALL, 0, ALL, 0, ENTER}},
    {ZRKAPI_DATATYPE_FLOAT64, placeOf<double>(), "Float64", {0, 0, ALL, ALL, ALL, ALL, ALL, ENTER}},
    {ZRKAPI_DATATYPE_STRING, placeOf<std::string>(), "String", {0, ALL, ALL, ALL, ALL, ALL, ALL, ALL, ALL, 0, READ}},
    {ZRKAPI_DATATYPE_BYTEARRAY},
    {ZRKAPI_DATATYPE_DATE, placeOf<zrkapi_HighPrecisionDatetime>(), nullptr, {0, 0, 0, 0, 0, 0, 0, ENTER, ENTER}},
    {ZRKAPI_DATATYPE_TIME, placeOf<zrkapi_HighPrecisionDatetime>(), nullptr, {0, 0, 0, 0, 0, 0, 0, ENTER, ENTER}},
    {ZRKAPI_DATATYPE_DECIMAL},
    {ZRKAPI_DATATYPE_DATETIME, placeOf<zrkapi_HighPrecisionDatetime>(), "Datetime", {0, 0, 0, 0, 0, 0, 0, ENTER, ALL}},
    {ZRKAPI_DATATYPE_ENUMERATION,
     placeOf<const ConstantImpl*>(),
     "Name",
     {0, DECODE, DECODE, ENTER, DECODE, DECODE, DECODE, SET, DECODE, SET, SET | READ}},
};
constexpr int NUM_DATATYPES = std::size(s_datatypes);

// Each data type stands at its number, and its elements take at least what they keep.
static_assert([] {
    for (int i = 0; i < NUM_DATATYPES; ++i) {
        const DataType& row = s_datatypes[i];
        if (row.number != i || (row.kept && !row.uses[row.kept])) return false;
    }
    return true;
}());

bool isPossible(size_t alternative, int datatype, Use use) {
    return datatype > 0 && datatype < NUM_DATATYPES && s_datatypes[datatype].uses[alternative] & use;
}

// Calls parse(&number, text) for a text.
template <class Number, class Parse>
bool toNumber(Value* value, Use use, Parse parse) {
    const auto convert = [&](const auto& from) {
        using From = std::decay_t<decltype(from)>;
        using Limits = std::numeric_limits<Number>;
        Number number{};
        if constexpr (std::same_as<From, std::string>) {
            if (parse(&number, from.c_str()) != 0) return false;
        } else if constexpr (std::integral<Number> && std::floating_point<From>) {
            number = qenb::NumberUtil::truncate<Number>(from);
            if (use == READ && (number == Limits::min() || number == Limits::max())) return false;
        } else if constexpr (std::is_arithmetic_v<From>) {
            number = static_cast<Number>(from);
            if (std::integral<From> && std::integral<Number> && number != from) return false;
        }
        value->emplace<Number>(number);
        return true;
    };
    return std::visit(convert, *value);
}

bool toBool(Value* value) {
    bool isTrue = false;
    if (const char* const letter = std::get_if<char>(value)) {
        isTrue = std::string_view("TtYy").find(*letter) != std::string_view::npos;
        if (!isTrue && std::string_view("FfNn").find(*letter) == std::string_view::npos) return false;
    } else if (TextConversionUtil::toBool(&isTrue, std::get<std::string>(*value).c_str()) != 0) {
        return false;
    }
    *value = isTrue;
    return true;
}

bool toChar(Value* value) {
    const bool* const isTrue = std::get_if<bool>(value);
    *value = isTrue ? (*isTrue ? 'T' : 'F') : std::get<std::string>(*value).c_str()[0];
    return true;
}

// Whether a program has said what the element needs, and nothing that can't be read.
bool isMeantFor(int datatype, int parts, std::string_view unread) {
    if (datatype == ZRKAPI_DATATYPE_DATE && parts & ZRKAPI_DATETIME_DAY) return true;  // also within a longer text
    if (!unread.empty()) return false;
    if (datatype == ZRKAPI_DATATYPE_DATETIME) return true;
    if (parts == ZRKAPI_DATETIME_OFFSET) return true;  // so received elements without a day or time are printed
    constexpr int timeOrMidnight = ZRKAPI_DATETIME_TIME | ZRKAPI_DATETIME_FRACTION | ZRKAPI_DATETIME_DAY;
    return parts & (datatype == ZRKAPI_DATATYPE_DATE ? ZRKAPI_DATETIME_DATE : timeOrMidnight);
}

// What a program sets must be valid. A field on the wire may hold anything.
bool toDatetime(Value* value, Use use, int datatype) {
    const std::string* const text = std::get_if<std::string>(value);
    std::string_view unread;
    zrkapi_HighPrecisionDatetime datetime = text ? DatetimeTextUtil::parse(qenb::StringUtil::trim(*text), &unread)
                                                 : std::get<zrkapi_HighPrecisionDatetime>(*value);
    if (text && !datetime.datetime.parts) unread = *text;
    if (use == SET && !isMeantFor(datatype, datetime.datetime.parts, unread)) return false;
    if (datatype != ZRKAPI_DATATYPE_DATETIME) {
        datetime = HighPrecisionDatetimeUtil::keepParts(datetime, datatype == ZRKAPI_DATATYPE_DATE
                                                                      ? HighPrecisionDatetimeUtil::dateParts
                                                                      : HighPrecisionDatetimeUtil::timeParts);
        if (use == SET && !HighPrecisionDatetimeUtil::isValid(datetime)) return false;
    }
    *value = datetime;
    return true;
}

// Programs name constants; numbers stand for the constant of that value or, among texts, at that position.
const ConstantImpl* findConstant(const Value& value, const ConstantListImpl& constants) {
    if (const std::string* const text = std::get_if<std::string>(&value)) return constants.find(Name::findName(*text));
    if (const Name* const name = std::get_if<Name>(&value)) return constants.find(*name);
    if (constants.datatype != ZRKAPI_DATATYPE_STRING) return constants.findByValue(value);
    const auto toPosition = [](const auto& number) -> int64_t {
        using Number = std::decay_t<decltype(number)>;
        if constexpr (std::floating_point<Number>) return qenb::NumberUtil::truncate<int64_t>(number);
        if constexpr (std::integral<Number>) return number;
        return -1;
    };
    const int64_t position = std::visit(toPosition, value);
    return position >= 0 && position < constants.size() ? constants.at(position) : nullptr;
}

bool toConstant(Value* value, const ConstantListImpl& constants) {
    const ConstantImpl* const constant = findConstant(*value, constants);
    if (constant) *value = constant;
    return constant;
}

bool convert(Value* value, Use use, int datatype, const ConstantListImpl* constants = nullptr) {
    if (!isPossible(value->index(), datatype, use)) return false;
    const bool isDayOrTime = datatype == ZRKAPI_DATATYPE_DATE || datatype == ZRKAPI_DATATYPE_TIME;
    if (value->index() == s_datatypes[datatype].kept && !isDayOrTime) return true;
    switch (datatype) {
        case ZRKAPI_DATATYPE_BOOL:
            return toBool(value);
        case ZRKAPI_DATATYPE_CHAR:
        case ZRKAPI_DATATYPE_BYTE:
            return toChar(value);
        case ZRKAPI_DATATYPE_INT32:
            return toNumber<int32_t>(value, use, TextConversionUtil::toInt32);
        case ZRKAPI_DATATYPE_INT64:
            return toNumber<int64_t>(value, use, TextConversionUtil::toInt64);
        case ZRKAPI_DATATYPE_FLOAT32:
            return toNumber<float>(value, use, TextConversionUtil::toFloat32);
        case ZRKAPI_DATATYPE_FLOAT64:
            return toNumber<double>(value, use, TextConversionUtil::toFloat64);
        case ZRKAPI_DATATYPE_STRING: {
            ValueConversion::Buffer buffer;
            *value = std::string(ValueConversion::toText(*value, buffer));
            return true;
        }
        case ZRKAPI_DATATYPE_ENUMERATION:
            return toConstant(value, *constants);
        default:
            return toDatetime(value, use, datatype);
    }
}

int refuseConstant(const Value& value, const char* text) {
    if (std::holds_alternative<int32_t>(value)) {
        return fail(ZRKAPI_ERROR_INVALID_CONVERSION, "Fail converting %s to Enumeration.", text);
    }
    if (!Name::findName(text)) {
        return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Constant with value '%s' does not exist.", text);
    }
    return fail(ZRKAPI_ERROR_INVALID_CONVERSION, "Enumeration type could not be found for %s", text);
}

// Says why a program can't set the value.
int refuseToSet(const Value& value, const SchemaFieldDefImpl& element) {
    const int datatype = element.type->datatype;
    static constexpr struct {
        int datatype;
        const char* name;
    } dates[] = {{ZRKAPI_DATATYPE_DATE, "DATE"},
                 {ZRKAPI_DATATYPE_TIME, "TIME"},
                 {ZRKAPI_DATATYPE_DATETIME, "DATETIME"},
                 {ZRKAPI_DATATYPE_ENUMERATION, "ENUM"}};
    const char* word = ValueConversion::wordFor(datatype);
    for (const auto& row : dates) {
        if (row.datatype == datatype) word = row.name;
    }
    if (!word) {
        return fail(ZRKAPI_ERROR_INVALID_CONVERSION, "Attempt to set value of element '%s'(type: '%s').",
                    element.name.string().c_str(), element.type->name.string().c_str());
    }
    if (!isPossible(value.index(), datatype, SET)) {
        return fail(ZRKAPI_ERROR_INVALID_CONVERSION, "Cannot convert to %s type.", word);
    }

    ValueConversion::Buffer buffer;
    const char* const text = ValueConversion::toText(value, buffer).data();
    if (datatype == ZRKAPI_DATATYPE_ENUMERATION) return refuseConstant(value, text);
    if (datatype >= ZRKAPI_DATATYPE_DATE) return fail(ZRKAPI_ERROR_INVALID_CONVERSION, "Invalid datetime value.");
    if (std::holds_alternative<char>(value)) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Cannot convert to Bool type. Invalid character: %s", text);
    }
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Fail converting to %s: %s", DataTypeUtil::name(datatype), text);
}

}  // namespace

int ValueConversion::convertToSet(Value* value, const SchemaFieldDefImpl& element) {
    const bool isSet = convert(value, SET, element.type->datatype, element.type->enumeration());
    return isSet ? 0 : refuseToSet(*value, element);
}

bool ValueConversion::decode(Value* value, const SchemaFieldDefImpl& element) {
    return convert(value, DECODE, element.type->datatype, element.type->enumeration());
}

bool ValueConversion::read(Value* value, int datatype) { return convert(value, READ, datatype); }

bool ValueConversion::isReadable(int elementDatatype, int datatype) {
    if (elementDatatype <= 0 || elementDatatype >= NUM_DATATYPES) return false;
    const bool isByteAsBool = elementDatatype == ZRKAPI_DATATYPE_BYTE && datatype == ZRKAPI_DATATYPE_BOOL;
    return !isByteAsBool && isPossible(s_datatypes[elementDatatype].kept, datatype, READ);
}

int ValueConversion::refuseToRead(const SchemaFieldDefImpl& element, const char* word) {
    return fail(ZRKAPI_ERROR_INVALID_CONVERSION, "Attempt to access value of element '%s'(type: '%s') as '%s' type.",
                element.name.string().c_str(), element.type->name.string().c_str(), word);
}

const char* ValueConversion::wordFor(int datatype) {
    return datatype > 0 && datatype < NUM_DATATYPES ? s_datatypes[datatype].word : nullptr;
}

std::string_view ValueConversion::toText(const Value& value, Buffer& buffer) {
    const auto write = [&](const auto& held) -> std::string_view {
        using Held = std::decay_t<decltype(held)>;
        char* end = buffer.data();
        char* const limit = end + buffer.size() - 1;
        if constexpr (std::same_as<Held, bool>) {
            return held ? "true" : "false";
        } else if constexpr (std::same_as<Held, std::string>) {
            return held;
        } else if constexpr (std::same_as<Held, Name>) {
            return held.string();
        } else if constexpr (std::same_as<Held, const ConstantImpl*>) {
            return held->name.string();
        } else if constexpr (std::same_as<Held, char>) {
            *end++ = held;
        } else if constexpr (std::integral<Held>) {
            end = std::to_chars(end, limit, held).ptr;
        } else if constexpr (std::floating_point<Held>) {
            end = std::to_chars(end, limit, double{held}, std::chars_format::fixed, 6).ptr;
        } else if constexpr (std::same_as<Held, zrkapi_HighPrecisionDatetime>) {
            char text[DatetimeTextUtil::maxLength];
            end = std::ranges::copy(DatetimeTextUtil::format(held, text), end).out;
        }
        *end = '\0';
        return {buffer.data(), end};
    };
    return std::visit(write, value);
}

void ValueConversion::print(std::ostream& stream, const Value& value, int datatype) {
    const char* const quote = datatype == ZRKAPI_DATATYPE_STRING ? "\"" : datatype == ZRKAPI_DATATYPE_CHAR ? "'" : "";
    Buffer buffer;
    stream << quote << toText(value, buffer).data() << quote;
}

}  // namespace Tarnwell
