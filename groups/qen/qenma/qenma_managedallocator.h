// An allocator that can take back everything at once.
#pragma once

#include "qorma_allocator.h"

namespace Tarnwell::qenma {

class ManagedAllocator : public qorma::Allocator {
public:
    // Frees all blocks; no other thread may use the allocator meanwhile.
    virtual void release() = 0;
};

}  // namespace Tarnwell::qenma
