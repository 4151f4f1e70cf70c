// Lets memory run out, for tests. This replaces operator new of the whole program, so only one of its files includes
// it.
#pragma once

#include <cstdlib>
#include <cstring>
#include <new>

namespace Tarnwell::qor {

// Lets one allocation of this thread throw: the first from now on, the second, and so on. One object at a time.
class FailingNew {
public:
    explicit FailingNew(int number) { s_numLeft = number; }
    ~FailingNew() { s_numLeft = 0; }
    FailingNew(const FailingNew&) = delete;
    FailingNew& operator=(const FailingNew&) = delete;

    static bool hasFailed() { return s_numLeft == 0; }
    static bool isNext() { return s_numLeft > 0 && --s_numLeft == 0; }

private:
    static inline thread_local int s_numLeft = 0;  // 0: none fails
};

}  // namespace Tarnwell::qor

// The memory isn't empty, as it seldom is in a program that has run for long.
void* operator new(size_t size, const std::nothrow_t&) noexcept {
    void* const memory = Tarnwell::qor::FailingNew::isNext() ? nullptr : std::malloc(size ? size : 1);
    return memory ? std::memset(memory, 0x55, size) : nullptr;
}
void* operator new(size_t size) {
    void* const memory = operator new(size, std::nothrow);
    return memory ? memory : throw std::bad_alloc();
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t) noexcept { std::free(memory); }
