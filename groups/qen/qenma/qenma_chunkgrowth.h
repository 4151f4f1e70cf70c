// How the pieces grow that pools and arenas draw from the allocator below.
#pragma once

#include <algorithm>
#include <cstdint>

#include "qors_assert.h"

namespace Tarnwell::qenma {

enum class GrowthStrategy {
    e_GEOMETRIC,  // each piece has twice the size of the one before, up to the maximum
    e_CONSTANT    // all have the same size
};

// The number of objects that a pool makes next: from 1 up to the maximum, or the maximum at once.
class ChunkGrowth {
public:
    ChunkGrowth(GrowthStrategy strategy = GrowthStrategy::e_GEOMETRIC, int maximum = 32)
        : d_maximum(maximum), d_next(strategy == GrowthStrategy::e_CONSTANT ? maximum : 1) {
        QORS_ASSERT_OPT(1 <= maximum);
    }

    int next() {
        const int result = d_next;
        d_next = static_cast<int>(std::min(int64_t{2} * d_next, int64_t{d_maximum}));
        return result;
    }

private:
    int d_maximum;
    int d_next;
};

}  // namespace Tarnwell::qenma
