// What a process holds on to after some work. Do a first round of the work before, as pools and tables grow once.
#pragma once

#include <gtest/gtest.h>

#include <cstddef>
#include <functional>

namespace Tarnwell::kit {

// The descriptors and threads of now, to be compared with those of later.
class Leftovers {
public:
    Leftovers();

    testing::AssertionResult noDescriptorsOrThreads() const;

private:
    int d_numDescriptors;
    int d_numThreads;
};

size_t numBytesUsed();  // of the heap; 0 under a sanitizer

// A leak shows in every round of the work, while a pool that grows, or a thread that is late in cleaning up, spoils
// only one: so the work is done up to five times. Says nothing under a sanitizer, which looks for leaks itself.
testing::AssertionResult leavesNoMemory(const std::function<void()>& work, size_t toleranceBytes = 20'000);

}  // namespace Tarnwell::kit
