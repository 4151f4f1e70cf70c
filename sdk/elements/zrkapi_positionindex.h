// Positions by a key of up to 64 bits, such as an id or the address of a name. Every access to an element goes through
// one; std::unordered_map would divide for each look-up, and allocate for each entry.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace Tarnwell {

class PositionIndex {
public:
    static constexpr int NONE = -1;

    static uint64_t keyOf(const void* address) { return reinterpret_cast<uintptr_t>(address); }

    void reserve(size_t numKeys);

    // A key that is there keeps its position.
    void insert(uint64_t key, int position);

    int find(uint64_t key) const { return d_entries.empty() ? NONE : d_entries[slotOf(key)].position; }

private:
    struct Entry {
        uint64_t key = 0;
        int position = NONE;
    };

    // Where the key is, or would come.
    size_t slotOf(uint64_t key) const {
        constexpr uint64_t goldenRatio = 0x9E3779B97F4A7C15;  // spreads keys that lie at even distances
        size_t slot = static_cast<size_t>(key * goldenRatio >> d_shift);
        while (d_entries[slot].position != NONE && d_entries[slot].key != key)
            slot = (slot + 1) & (d_entries.size() - 1);
        return slot;
    }

    std::vector<Entry> d_entries;  // a power of two, at most half of them in use
    size_t d_numKeys = 0;
    int d_shift = 0;  // leaves the bits that make a slot
};

}  // namespace Tarnwell
