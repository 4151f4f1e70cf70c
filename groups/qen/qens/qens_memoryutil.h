// Pages of memory.
#pragma once

#include <cstddef>

namespace Tarnwell::qens {

struct MemoryUtil {
    enum AccessMode { ACCESS_READ = 1, ACCESS_WRITE = 2, ACCESS_EXECUTE = 4 };

    static int pageSize();

    // Whole pages, to be given back with deallocate; null if there is no memory.
    static void* allocate(size_t size);
    static int deallocate(void* address);
    [[nodiscard]] static int protect(void* address, size_t size, int accessMode);
};

}  // namespace Tarnwell::qens
