// Items in the order in which they come, for an owner with a mutex. An empty one has no memory, where a std::deque
// takes some as soon as it is made: so its owner can empty it in one step, whatever happens, and destroy the items
// later.
#pragma once

#include <cstddef>
#include <utility>
#include <vector>

namespace Tarnwell::qencc {

template <class Item>
class Fifo {
public:
    bool isEmpty() const { return size() == 0; }
    size_t size() const { return d_current.size() - d_numTaken + d_incoming.size(); }

    void push(Item item) { d_incoming.push_back(std::move(item)); }

    // Not of an empty one.
    Item takeFirst() {
        if (d_numTaken == d_current.size()) {
            d_current.clear();
            if (d_current.capacity() > MAX_ROOM_KEPT) d_current.shrink_to_fit();
            d_current.swap(d_incoming);
            d_numTaken = 0;
        }
        return std::move(d_current[d_numTaken++]);
    }

    Fifo takeAll() { return std::exchange(*this, {}); }

private:
    static constexpr size_t MAX_ROOM_KEPT = 1024;  // one that has held more gives the memory back

    std::vector<Item> d_current;
    size_t d_numTaken = 0;  // of those
    std::vector<Item> d_incoming;
};

}  // namespace Tarnwell::qencc
