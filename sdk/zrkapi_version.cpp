#include <zrkapi.h>

#include <cstdio>

void zrkapi_getVersionInfo(int* major, int* minor, int* patch, int* build) {
    if (major) *major = 3;
    if (minor) *minor = 13;
    if (patch) *patch = 1;
    if (build) *build = 1;
}

const char* zrkapi_getVersionIdentifier() { return ZRKAPI_BUILD_IDENTIFIER; }

int zrkapi_DiagnosticsUtil_memoryInfo(char* buffer, size_t size) {
    return std::snprintf(buffer, buffer ? size : 0, "Not supported");
}
