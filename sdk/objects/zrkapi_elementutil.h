// Reads elements and messages of a shape that is expected, and throws where they have another.
#pragma once

#include "zrkapi_correlationid.h"
#include "zrkapi_exception.h"
#include "zrkapi_name.h"

namespace Tarnwell::objects {

struct ElementUtil {
    static bool hasValue(zrkapi_Element* element, Name name) {  // it is there, and not null
        return zrkapi_Element_hasElementEx(element, nullptr, name, true, 0);
    }

    static zrkapi_Element* getElement(zrkapi_Element* element, Name name) {
        zrkapi_Element* result = nullptr;
        ExceptionMapper::throwOnError(zrkapi_Element_getElement(element, &result, nullptr, name));
        return result;
    }

    static std::string getElementAsString(zrkapi_Element* element, Name name) {
        return read(zrkapi_Element_getValueAsString, getElement(element, name), 0);
    }
    static int getElementAsInt32(zrkapi_Element* element, Name name) {
        return read(zrkapi_Element_getValueAsInt32, getElement(element, name), 0);
    }
    static zrkapi_Element* getValueAsElement(zrkapi_Element* array, size_t index) {
        return read(zrkapi_Element_getValueAsElement, array, index);
    }

private:
    template <class Value>
    static Value read(int (*getValue)(zrkapi_Element*, Value*, size_t), zrkapi_Element* element, size_t index) {
        Value value{};
        ExceptionMapper::throwOnError(getValue(element, &value, index));
        return value;
    }
};

struct MessageUtil {
    static OwnedCorrelationId correlationId(zrkapi_Message* message, size_t index) {
        if (index >= size_t(zrkapi_Message_numCorrelationIds(message))) {
            throw IndexOutOfRangeException("index >= numCorrelationIds");
        }
        return zrkapi_Message_correlationId(message, index);
    }
};

}  // namespace Tarnwell::objects
