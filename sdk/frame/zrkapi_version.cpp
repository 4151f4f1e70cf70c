#include <zrkapi.h>

#include <cstdio>

void zrkapi_getVersionInfo(int* major, int* minor, int* patch, int* build) {
    constexpr int numbers[] = {ZRKAPI_VERSION_NUMBERS};
    if (major) *major = numbers[0];
    if (minor) *minor = numbers[1];
    if (patch) *patch = numbers[2];
    if (build) *build = numbers[3];
}

const char* zrkapi_getVersionIdentifier() { return ZRKAPI_BUILD_IDENTIFIER; }

int zrkapi_DiagnosticsUtil_memoryInfo(char* buffer, size_t size) {
    return std::snprintf(buffer, buffer ? size : 0, "Not supported");
}
