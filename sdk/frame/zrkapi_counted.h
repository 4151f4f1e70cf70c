// Objects that the application holds by a counted handle, and that the library holds by Ref and WeakRef. The handle is
// the object's address. Everything that never leaves the library is held by std::shared_ptr instead: that can't serve
// here, because a borrowed handle must be able to take and report references.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>

#include "qorma_default.h"

namespace Tarnwell {

template <class T>
class Ref;
template <class T>
class WeakRef;

class Counted {
public:
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;

    // Both may be called from any thread. addRef returns the number of references there are now.
    int addRef() { return numStrong(d_block->counts.fetch_add(STRONG, std::memory_order_relaxed)) + 1; }
    void release() {
        Block* const block = d_block;
        // Nobody can copy the last reference, and reading is cheaper than counting.
        if (block->counts.load(std::memory_order_acquire) == STRONG + WEAK) {
            block->counts.store(WEAK, std::memory_order_relaxed);
        } else if (numStrong(block->counts.fetch_sub(STRONG, std::memory_order_acq_rel)) != 1) {
            return;
        }
        this->~Counted();
        block->releaseWeak();
    }

    // Whether the caller's is the only strong reference. If so, all that other threads have done with theirs is over.
    bool isOnlyReference() const { return numStrong(d_block->counts.load(std::memory_order_acquire)) == 1; }

protected:
    // Only make() constructs counted objects. They can't hand out references to themselves before they are complete.
    Counted() = default;
    virtual ~Counted() = default;

private:
    template <class T>
    friend class WeakRef;
    template <class T, class... Arguments>
    friend Ref<T> makeFrom(qorma::Allocator* allocator, Arguments&&... arguments);

    // Both counts are in one word, so that one look tells whether there is any other reference.
    static constexpr uint64_t STRONG = 1, WEAK = uint64_t{1} << 32;
    static int numStrong(uint64_t counts) { return static_cast<int>(counts % WEAK); }

    // Stands before the object in the same piece of memory, and stays while weak references do.
    struct alignas(std::max_align_t) Block {
        qorma::Allocator* allocator;
        std::atomic<uint64_t> counts{STRONG + WEAK};  // all strong references together count as a weak one

        bool tryAddRef() {
            uint64_t seen = counts.load(std::memory_order_relaxed);
            while (numStrong(seen) != 0 &&
                   !counts.compare_exchange_weak(seen, seen + STRONG, std::memory_order_acq_rel)) {
            }
            return numStrong(seen) != 0;
        }
        void releaseWeak() {
            const bool isLast = counts.load(std::memory_order_acquire) == WEAK;
            if (!isLast && counts.fetch_sub(WEAK, std::memory_order_acq_rel) != WEAK) return;
            qorma::Allocator* const from = allocator;
            this->~Block();
            from->deallocate(this);
        }
    };

    Block* d_block = nullptr;
};

// A strong reference, or none.
template <class T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    explicit Ref(T* object) : d_object(object) {  // takes a reference of its own
        if (d_object) d_object->addRef();
    }
    Ref(const Ref& other) : Ref(other.d_object) {}
    Ref(Ref&& other) noexcept : d_object(other.detach()) {}
    template <class U>
    requires std::is_convertible_v<U*, T*> Ref(Ref<U> other) : d_object(other.detach()) {}
    ~Ref() {
        if (d_object) d_object->release();
    }
    Ref& operator=(Ref other) noexcept {
        std::swap(d_object, other.d_object);
        return *this;
    }

    static Ref adopt(T* object) {  // takes over the caller's reference
        Ref ref;
        ref.d_object = object;
        return ref;
    }
    T* detach() { return std::exchange(d_object, nullptr); }  // gives the reference to the caller

    T* get() const { return d_object; }
    T* operator->() const { return d_object; }
    T& operator*() const { return *d_object; }
    explicit operator bool() const { return d_object != nullptr; }
    bool operator==(const Ref&) const = default;

private:
    T* d_object = nullptr;
};

// Doesn't keep the object; lock() gives a strong reference while there are others.
template <class T>
class WeakRef {
public:
    WeakRef() = default;
    WeakRef(const Ref<T>& object) : WeakRef(object.get()) {}
    explicit WeakRef(T* object) : d_object(object), d_block(object ? object->d_block : nullptr) { addWeak(); }
    WeakRef(const WeakRef& other) : d_object(other.d_object), d_block(other.d_block) { addWeak(); }
    WeakRef(WeakRef&& other) noexcept
        : d_object(std::exchange(other.d_object, nullptr)), d_block(std::exchange(other.d_block, nullptr)) {}
    ~WeakRef() {
        if (d_block) d_block->releaseWeak();
    }
    WeakRef& operator=(WeakRef other) noexcept {
        std::swap(d_object, other.d_object);
        std::swap(d_block, other.d_block);
        return *this;
    }

    Ref<T> lock() const { return d_block && d_block->tryAddRef() ? Ref<T>::adopt(d_object) : Ref<T>(); }

private:
    void addWeak() {
        if (d_block) d_block->counts.fetch_add(Counted::WEAK, std::memory_order_relaxed);
    }

    T* d_object = nullptr;
    Counted::Block* d_block = nullptr;
};

template <class T, class... Arguments>
Ref<T> makeFrom(qorma::Allocator* allocator, Arguments&&... arguments) {
    using Block = Counted::Block;
    static_assert(alignof(T) <= alignof(Block));
    void* const memory = allocator->allocate(sizeof(Block) + sizeof(T));
    Block* const block = ::new (memory) Block{allocator};
    try {
        T* const object = ::new (static_cast<void*>(block + 1)) T(std::forward<Arguments>(arguments)...);
        static_cast<Counted*>(object)->d_block = block;
        return Ref<T>::adopt(object);
    } catch (...) {
        allocator->deallocate(memory);
        throw;
    }
}

template <class T, class... Arguments>
Ref<T> make(Arguments&&... arguments) {
    return makeFrom<T>(qorma::Default::defaultAllocator(), std::forward<Arguments>(arguments)...);
}

}  // namespace Tarnwell
