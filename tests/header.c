/* The header compiles without warnings, here as C11 and in header.cpp as C++20. Its records have the layout that
 * programs are built with, on both processors. */
#include <assert.h>
#include <stddef.h>
#include <zrkapi.h>

#define WORDS(count) ((count) * sizeof(void*))

static_assert(sizeof(zrkapi_ErrorInfo) == 260, "");
static_assert(sizeof(zrkapi_ManagedPointer) == WORDS(6), "");
static_assert(sizeof(zrkapi_CorrelationId) == WORDS(7), "");
static_assert(offsetof(zrkapi_CorrelationId, value) == WORDS(1), "");
static_assert(sizeof(zrkapi_Datetime) == 12, "");
static_assert(offsetof(zrkapi_Datetime, month) == 6, "");
static_assert(offsetof(zrkapi_Datetime, year) == 8, "");
static_assert(sizeof(zrkapi_HighPrecisionDatetime) == 16, "");
static_assert(sizeof(zrkapi_TimePoint) == 8, "");
