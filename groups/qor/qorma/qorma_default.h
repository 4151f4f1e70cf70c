// The heap as an allocator, and the two allocators that everybody falls back to.
#pragma once

#include "qorma_allocator.h"

namespace Tarnwell::qorma {

// Over operator new. Lives as long as the process.
class NewDeleteAllocator : public Allocator {
public:
    static NewDeleteAllocator& singleton();
    void* allocate(size_t size) override;
    void deallocate(void* address) override;
};

// Over malloc, for code that must not depend on the host program's operator new. Lives as long as the process.
class MallocFreeAllocator : public Allocator {
public:
    static MallocFreeAllocator& singleton();
    void* allocate(size_t size) override;
    void deallocate(void* address) override;
};

struct Default {
    // The default allocator, which the first call fixes for the life of the process.
    static Allocator* defaultAllocator();
    static Allocator* allocator(Allocator* basic) { return basic ? basic : defaultAllocator(); }

    // 0, or -1 and no change once the default has been used.
    [[nodiscard]] static int setDefaultAllocator(Allocator* allocator);
    static void setDefaultAllocatorRaw(Allocator* allocator);

    // For objects that are made once per process and kept until it ends.
    static Allocator* globalAllocator(Allocator* basic = nullptr);
    static Allocator* setGlobalAllocator(Allocator* allocator);  // returns the one before
};

// The deleter of a shared pointer to something that it must not destroy.
inline void noOpDeleter(void*, void*) {}

}  // namespace Tarnwell::qorma
