// Reads any field of a self-describing event as an element of every data type, in every way.
#include <cstdlib>
#include <sstream>

#include "zrkapi_selfdescvalueelementimpl.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // The field is built from a bare pointer and takes its length from the octets, so all of them
    // must be there.
    if (apimsg::SelfDescField::wholeLength({reinterpret_cast<const char*>(data), size}) == 0) return 0;
    for (int datatype = ZRKAPI_DATATYPE_BOOL; datatype <= ZRKAPI_DATATYPE_CORRELATION_ID; ++datatype) {
        SchemaTypeDefImpl type(datatype, Name("Type"), "", ZRKAPI_DATATYPE_STRING);
        // An enumeration gets one constant, so that there is something to match. Failing to add it
        // is an error of the setup.
        if (type.isEnumeration() && type.enumeration()->add({Name("BUY"), "", "b"}) != 0) std::abort();
        SchemaFieldDefImpl definition({.name = Name("field"), .type = &type});
        // A new element for each data type, so no text is kept from the one before.
        const SelfDescValueElementImpl element(apimsg::SelfDescField(data), definition);

        std::ostringstream printed;
        element.print(printed, 0, 0);
        const char* text = nullptr;
        // Writing the text reads it up to its NUL, which shows whether it has an end.
        if (element.getValueAsString(&text, 0) == 0) printed << text;
        // Without a value, reading fails in another way than the check below allows.
        if (element.isNull()) continue;
        for (const int wanted : {ZRKAPI_DATATYPE_BOOL, ZRKAPI_DATATYPE_CHAR, ZRKAPI_DATATYPE_INT32,
                                 ZRKAPI_DATATYPE_INT64, ZRKAPI_DATATYPE_FLOAT32, ZRKAPI_DATATYPE_FLOAT64,
                                 ZRKAPI_DATATYPE_DATETIME, ZRKAPI_DATATYPE_ENUMERATION}) {
            Value value;
            const int rc = element.getValue(&value, wanted, 0);
            // There is a value at index 0, so only its conversion may be refused.
            if (rc != 0 && rc != ZRKAPI_ERROR_INVALID_CONVERSION) std::abort();
        }
    }
    return 0;
}
