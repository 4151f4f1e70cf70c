#include "zrkapi_errorutil.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "zrkapi_export.h"

namespace Tarnwell {

namespace {

struct LastError {
    int code;
    char text[512];
};
thread_local LastError t_lastError{};

#define ROW(name) \
    { name, #name }
const struct {
    int code;
    const char* name;
} s_codes[] = {
    ROW(ZRKAPI_ERROR_UNKNOWN),
    ROW(ZRKAPI_ERROR_ILLEGAL_ACCESS),
    ROW(ZRKAPI_ERROR_INTERNAL_ERROR),
    ROW(ZRKAPI_ERROR_CODEC_FAILURE),
    ROW(ZRKAPI_ERROR_LOGON_LOOKUP_FAILED),
    ROW(ZRKAPI_ERROR_DS_LOOKUP_FAILED),
    ROW(ZRKAPI_ERROR_ILLEGAL_STATE),
    ROW(ZRKAPI_ERROR_ILLEGAL_ARG),
    ROW(ZRKAPI_ERROR_INVALID_SESSION),
    ROW(ZRKAPI_ERROR_DUPLICATE_CORRELATIONID),
    ROW(ZRKAPI_ERROR_RESOLVE_FAILED),
    ROW(ZRKAPI_ERROR_CONNECT_FAILED),
    ROW(ZRKAPI_ERROR_IO_ERROR),
    ROW(ZRKAPI_ERROR_INVALID_CONVERSION),
    ROW(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE),
    ROW(ZRKAPI_ERROR_ITEM_NOT_FOUND),
    ROW(ZRKAPI_ERROR_CORRELATION_NOT_FOUND),
    ROW(ZRKAPI_ERROR_SERVICE_NOT_FOUND),
    ROW(ZRKAPI_ERROR_DS_PROPERTY_NOT_FOUND),
    ROW(ZRKAPI_ERROR_UNSUPPORTED_OPERATION),
};
#undef ROW

}  // namespace

int fail(int code, const char* format, ...) {
    // An argument may be the last error's own text: format beside it, then copy.
    char text[sizeof t_lastError.text];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    t_lastError.code = code;
    std::memcpy(t_lastError.text, text, sizeof text);
    return code;
}

}  // namespace Tarnwell

using namespace Tarnwell;

const char* zrkapi_getLastErrorDescription(int code) {
    if (code == t_lastError.code) return t_lastError.text;
    for (const auto& row : s_codes) {
        if (row.code == code) return row.name;
    }
    return "Unknown error code";
}

int zrkapi_getErrorInfo(zrkapi_ErrorInfo* info, int code) {
    if (int rc = nonNull({{info, "Null error info"}})) return rc;
    info->errorClass = code & ZRKAPI_ERRORCLASS_MASK;
    std::snprintf(info->description, sizeof info->description, "%s", zrkapi_getLastErrorDescription(code));
    return 0;
}
