/*
 * Provides two allocators over the heap and keeps the process-wide choice of a default and a
 * global one. The default may be set until defaultAllocator is first called, which locks it; the
 * global one can be exchanged at any time. Where nothing was chosen, both fall back to the
 * NewDeleteAllocator. The choices are atomics, so threads may ask for them without a lock.
 */
#include "qorma_default.h"

#include <atomic>
#include <cstdlib>
#include <new>

namespace Tarnwell::qorma {

namespace {

std::atomic<Allocator*> s_default{nullptr};
std::atomic<bool> s_defaultLocked{false};
std::atomic<Allocator*> s_global{nullptr};

// Takes nothing from the heap, and is never destroyed.
template <class T>
T& immortal() {
    // Since the object is built in raw static storage, no destructor is run for it at exit, and
    // static objects that are destroyed late can still give back their blocks.
    alignas(T) static std::byte storage[sizeof(T)];
    static T& instance = *::new (storage) T;
    return instance;
}

}  // namespace

NewDeleteAllocator& NewDeleteAllocator::singleton() { return immortal<NewDeleteAllocator>(); }

void* NewDeleteAllocator::allocate(size_t size) { return size == 0 ? nullptr : ::operator new(size); }

void NewDeleteAllocator::deallocate(void* address) { ::operator delete(address); }

MallocFreeAllocator& MallocFreeAllocator::singleton() { return immortal<MallocFreeAllocator>(); }

void* MallocFreeAllocator::allocate(size_t size) {
    if (size == 0) return nullptr;
    void* address = std::malloc(size);
    if (!address) throw std::bad_alloc();
    return address;
}

void MallocFreeAllocator::deallocate(void* address) { std::free(address); }

Allocator* Default::defaultAllocator() {
    if (!s_defaultLocked.load(std::memory_order_acquire)) {
        Allocator* none = nullptr;
        // Fills in the fallback only if nothing was set. When several threads get here at once,
        // the first exchange wins and the others leave its value alone.
        s_default.compare_exchange_strong(none, &NewDeleteAllocator::singleton());
        // Comes after the exchange, so that whoever sees the lock also sees an allocator.
        s_defaultLocked.store(true, std::memory_order_release);
    }
    return s_default.load(std::memory_order_acquire);
}

int Default::setDefaultAllocator(Allocator* allocator) {
    if (s_defaultLocked) return -1;
    s_default = allocator;
    return 0;
}

// Ignores the lock: later calls of defaultAllocator return the new one, while blocks already taken
// still belong to the old one.
void Default::setDefaultAllocatorRaw(Allocator* allocator) { s_default = allocator; }

Allocator* Default::globalAllocator(Allocator* basic) {
    if (basic) return basic;
    Allocator* global = s_global;
    return global ? global : &NewDeleteAllocator::singleton();
}

// Null brings back the fallback. The result is never null, so it can be passed in again to restore
// the earlier state.
Allocator* Default::setGlobalAllocator(Allocator* allocator) {
    Allocator* previous = s_global.exchange(allocator);
    return previous ? previous : &NewDeleteAllocator::singleton();
}

}  // namespace Tarnwell::qorma
