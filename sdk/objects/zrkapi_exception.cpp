#include "zrkapi_exception.h"

#include <zrkapi.h>

namespace Tarnwell::objects {
namespace {

template <class Type>
void raise(const char* description) {
    throw Type(description);
}

constexpr int CODE = ~0, CLASS = 0xFF0000;

constexpr struct {
    int mask;
    int value;
    void (*raise)(const char* description);
} exceptions[] = {{CODE, ZRKAPI_ERROR_DUPLICATE_CORRELATIONID, raise<DuplicateCorrelationIdException>},
                  {CLASS, ZRKAPI_ERRORCLASS_INVALID_STATE, raise<InvalidStateException>},
                  {CLASS, ZRKAPI_ERRORCLASS_INVALID_ARGUMENT, raise<InvalidArgumentException>},
                  {CLASS, ZRKAPI_ERRORCLASS_CONVERSION, raise<InvalidConversionException>},
                  {CLASS, ZRKAPI_ERRORCLASS_INDEX, raise<IndexOutOfRangeException>},
                  {CLASS, ZRKAPI_ERRORCLASS_NOT_FOUND, raise<NotFoundException>},
                  {CLASS, ZRKAPI_ERRORCLASS_FIELD_NOT_FOUND, raise<FieldNotFoundException>},
                  {CLASS, ZRKAPI_ERRORCLASS_UNSUPPORTED, raise<UnsupportedOperationException>}};

}  // namespace

void ExceptionMapper::throwForCode(int code) {
    const char* description = zrkapi_getLastErrorDescription(code);
    if (!description) description = "Unknown";
    for (const auto& exception : exceptions) {
        if ((code & exception.mask) == exception.value) exception.raise(description);
    }
    throw Exception(description);
}

}  // namespace Tarnwell::objects
