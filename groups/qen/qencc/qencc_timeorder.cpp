/*
 * Holds the slots in a heap whose root is the entry with the least time, and beside it the
 * position of each slot's entry, so that erase() reaches an entry without a search. The sifts
 * carry a hole through the heap and write the sifted entry once, where it stops; place() keeps the
 * positions in step with the moves.
 */
#include "qencc_timeorder.h"

#include <algorithm>

namespace Tarnwell::qencc {

void TimeOrder::insert(int slot, const qors::TimeInterval& time) {
    if (slot >= static_cast<int>(d_positions.size())) d_positions.resize(slot + 1, -1);
    const Entry entry{time, d_sequence++, slot};
    d_heap.push_back(entry);
    siftUp(length() - 1, entry);
}

void TimeOrder::erase(int slot) {
    const int position = d_positions[slot];
    d_positions[slot] = -1;
    const Entry last = d_heap.back();
    d_heap.pop_back();
    if (position == length()) return;
    // The last entry may come from another branch, so it can be less than the hole's parent and
    // have to rise instead of sink.
    if (position > 0 && last < d_heap[(position - 1) / CHILDREN]) {
        siftUp(position, last);
    } else {
        siftDown(position, last);
    }
}

void TimeOrder::place(int position, const Entry& entry) {
    d_heap[position] = entry;
    d_positions[entry.slot] = position;
}

void TimeOrder::siftUp(int position, const Entry& entry) {
    while (position > 0) {
        const int parent = (position - 1) / CHILDREN;
        if (!(entry < d_heap[parent])) break;
        place(position, d_heap[parent]);
        position = parent;
    }
    place(position, entry);
}

void TimeOrder::siftDown(int position, const Entry& entry) {
    for (;;) {
        const int firstChild = position * CHILDREN + 1;
        if (firstChild >= length()) break;
        const auto begin = d_heap.begin() + firstChild;
        const auto least = std::min_element(begin, begin + std::min(CHILDREN, length() - firstChild));
        if (!(*least < entry)) break;
        place(position, *least);
        position = static_cast<int>(least - d_heap.begin());
    }
    place(position, entry);
}

}  // namespace Tarnwell::qencc
