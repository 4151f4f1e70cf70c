// What a process holds now, to be compared with what it holds later. Make one after a first round of the work, as
// pools and tables grow once.
#pragma once

#include <gtest/gtest.h>

#include <cstddef>

namespace Tarnwell::kit {

class Leftovers {
public:
    Leftovers();

    testing::AssertionResult noDescriptorsOrThreads() const;
    testing::AssertionResult noMemory(size_t toleranceBytes = 20'000) const;  // says nothing under a sanitizer

private:
    int d_numDescriptors;
    int d_numThreads;
    size_t d_numBytes;
};

}  // namespace Tarnwell::kit
