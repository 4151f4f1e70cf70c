#include "qens_memoryutil.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>

namespace Tarnwell::qens {

int MemoryUtil::pageSize() { return int(sysconf(_SC_PAGESIZE)); }

void* MemoryUtil::allocate(size_t size) {
    return pvalloc(size);  // rounds up, so that protecting the last page protects nobody else's bytes
}

int MemoryUtil::deallocate(void* address) {
    std::free(address);
    return 0;
}

int MemoryUtil::protect(void* address, size_t size, int accessMode) {
    static_assert(ACCESS_READ == PROT_READ && ACCESS_WRITE == PROT_WRITE && ACCESS_EXECUTE == PROT_EXEC);
    return mprotect(address, size, accessMode & 7);
}

}  // namespace Tarnwell::qens
