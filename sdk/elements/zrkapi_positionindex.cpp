#include "zrkapi_positionindex.h"

#include <bit>
#include <utility>

namespace Tarnwell {

void PositionIndex::reserve(size_t numKeys) {
    if (numKeys <= d_entries.size() / 2) return;
    const std::vector<Entry> former = std::exchange(d_entries, std::vector<Entry>(std::bit_ceil(2 * numKeys)));
    d_shift = 64 - std::countr_zero(d_entries.size());
    for (const Entry& entry : former) {
        if (entry.position != NONE) d_entries[slotOf(entry.key)] = entry;
    }
}

void PositionIndex::insert(uint64_t key, int position) {
    reserve(d_numKeys + 1);
    Entry& entry = d_entries[slotOf(key)];
    if (entry.position != NONE) return;
    entry = {key, position};
    ++d_numKeys;
}

}  // namespace Tarnwell
