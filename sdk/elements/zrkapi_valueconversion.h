// How values become those of another data type: one table for the values that programs set, for those of fields on the
// wire, and for those that programs read.
#pragma once

#include <array>
#include <iosfwd>
#include <string_view>

#include "zrkapi_schemadefimpl.h"

namespace Tarnwell {

struct ValueConversion {
    // Converts a value that a program sets into one that the element keeps; 0, or the code of the last error.
    [[nodiscard]] static int set(Value* value, const SchemaFieldDefImpl& element) {
        return DataTypeUtil::of(*value) == element.type->datatype ? 0 : convertToSet(value, element);
    }

    // The same for the value of a field on the wire. What doesn't convert stays as it is, and so does the last error.
    [[nodiscard]] static bool decode(Value* value, const SchemaFieldDefImpl& element);

    // Converts what elements of one data type keep into another one that a program wants. Without a value: whether the
    // types allow it.
    [[nodiscard]] static bool read(Value* value, int datatype);
    [[nodiscard]] static bool isReadable(int elementDatatype, int datatype);
    // The error when it's impossible. The word says what was wanted: "Int32".
    static int refuseToRead(const SchemaFieldDefImpl& element, const char* word);
    static const char* wordFor(int datatype);

    // The text of a value, with a NUL behind it: the value's own, or in the buffer.
    using Buffer = std::array<char, 400>;
    static std::string_view toText(const Value& value, Buffer& buffer);

    // The text as elements of the data type print it: strings and characters in quotes.
    static void print(std::ostream& stream, const Value& value, int datatype);

private:
    static int convertToSet(Value* value, const SchemaFieldDefImpl& element);
};

}  // namespace Tarnwell
