// Objects under small integer handles, which stop working when their object is removed. The handle's low 23 bits are
// the object's index, the bit above is always set, and the upper eight count the uses of the index: a handle may be
// negative, and 0 is none.
#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <optional>
#include <utility>
#include <vector>

#include "qormt_readerwriterlock.h"

namespace Tarnwell::qencc {

// Objects are destroyed with no lock held.
template <class Object>
class ObjectCatalog {
public:
    struct Entry {
        int handle;
        Object object;
    };

    // Which free index serves the next object. With the oldest one, it takes longer until a handle comes again.
    enum Reuse { NEWEST_FIRST, OLDEST_FIRST };

    explicit ObjectCatalog(int capacity = 1 << 23, Reuse reuse = NEWEST_FIRST)
        : d_capacity(std::min<size_t>(capacity, IN_USE)), d_reuse(reuse) {}

    [[nodiscard]] int add(Object object);  // the handle, or 0 when the catalog is full

    // These give 0, or 1 when the handle names no object.
    [[nodiscard]] int find(int handle, Object* object) const;
    int replace(int handle, Object object);
    int remove(int handle, Object* object = nullptr);

    void removeAll(std::vector<Object>* buffer = nullptr);  // appends the objects in the order of their indexes

    // Copies, in the order of their indexes.
    std::vector<Entry> entries() const;
    int length() const;

private:
    static constexpr uint32_t IN_USE = 1 << 23, ONE_USE = 1 << 24, INDEX_MASK = IN_USE - 1;

    struct Slot {
        uint32_t handle;
        std::optional<Object> object;
    };

    int indexOf(int handle) const REQUIRES_SHARED(d_lock);  // -1: it names no object
    Object take(int index) REQUIRES(d_lock);

    int takeFreeIndex() REQUIRES(d_lock);

    const size_t d_capacity;
    const Reuse d_reuse;
    mutable qormt::ReaderWriterMutex d_lock;
    std::vector<Slot> d_slots GUARDED_BY(d_lock);
    std::deque<int> d_freeIndexes GUARDED_BY(d_lock);  // the one that was freed last is the last
};

template <class Object>
int ObjectCatalog<Object>::add(Object object) {
    qormt::WriteLockGuard guard(d_lock);
    if (d_freeIndexes.empty()) {
        if (d_slots.size() == d_capacity) return 0;
        d_slots.push_back({static_cast<uint32_t>(d_slots.size()) | IN_USE, std::nullopt});
        d_freeIndexes.push_back(static_cast<int>(d_slots.size()) - 1);
    }
    Slot& slot = d_slots[takeFreeIndex()];
    slot.object.emplace(std::move(object));
    return static_cast<int>(slot.handle);
}

template <class Object>
int ObjectCatalog<Object>::find(int handle, Object* object) const {
    std::optional<Object> found;
    {
        qormt::ReadLockGuard guard(d_lock);
        const int index = indexOf(handle);
        if (index == -1) return 1;
        found = d_slots[index].object;
    }
    *object = std::move(*found);
    return 0;
}

template <class Object>
int ObjectCatalog<Object>::replace(int handle, Object object) {
    qormt::WriteLockGuard guard(d_lock);
    const int index = indexOf(handle);
    if (index == -1) return 1;
    std::swap(*d_slots[index].object, object);
    return 0;
}

template <class Object>
int ObjectCatalog<Object>::remove(int handle, Object* object) {
    std::optional<Object> removed;
    {
        qormt::WriteLockGuard guard(d_lock);
        const int index = indexOf(handle);
        if (index == -1) return 1;
        removed = take(index);
    }
    if (object) *object = std::move(*removed);
    return 0;
}

template <class Object>
void ObjectCatalog<Object>::removeAll(std::vector<Object>* buffer) {
    std::vector<Object> unwanted;
    if (!buffer) buffer = &unwanted;
    qormt::WriteLockGuard guard(d_lock);
    for (size_t index = 0; index < d_slots.size(); ++index) {
        if (d_slots[index].object) buffer->push_back(take(static_cast<int>(index)));
    }
    // The next objects start at index 0 again.
    std::sort(d_freeIndexes.begin(), d_freeIndexes.end());
    if (d_reuse == NEWEST_FIRST) std::reverse(d_freeIndexes.begin(), d_freeIndexes.end());
}

template <class Object>
std::vector<typename ObjectCatalog<Object>::Entry> ObjectCatalog<Object>::entries() const {
    std::vector<Entry> result;
    qormt::ReadLockGuard guard(d_lock);
    for (const Slot& slot : d_slots) {
        if (slot.object) result.push_back({static_cast<int>(slot.handle), *slot.object});
    }
    return result;
}

template <class Object>
int ObjectCatalog<Object>::length() const {
    qormt::ReadLockGuard guard(d_lock);
    return static_cast<int>(d_slots.size() - d_freeIndexes.size());
}

template <class Object>
int ObjectCatalog<Object>::indexOf(int handle) const {
    const uint32_t index = static_cast<uint32_t>(handle) & INDEX_MASK;
    if (index >= d_slots.size() || !d_slots[index].object) return -1;
    return d_slots[index].handle == static_cast<uint32_t>(handle) ? static_cast<int>(index) : -1;
}

template <class Object>
int ObjectCatalog<Object>::takeFreeIndex() {
    const int index = d_reuse == OLDEST_FIRST ? d_freeIndexes.front() : d_freeIndexes.back();
    d_reuse == OLDEST_FIRST ? d_freeIndexes.pop_front() : d_freeIndexes.pop_back();
    return index;
}

template <class Object>
Object ObjectCatalog<Object>::take(int index) {
    Slot& slot = d_slots[index];
    Object object = std::move(*slot.object);
    slot.object.reset();
    slot.handle += ONE_USE;
    d_freeIndexes.push_back(index);
    return object;
}

}  // namespace Tarnwell::qencc
