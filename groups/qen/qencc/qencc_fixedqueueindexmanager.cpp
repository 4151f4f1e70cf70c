/*
 * Lets threads agree on cells by compare-and-swap on the cell itself: whoever changes its state
 * owns it until the commit. In each round a cell goes from EMPTY through WRITING, FULL and READING
 * to EMPTY of the next generation. The push and pop indexes only say where to look, and may lag
 * behind; a thread that finds its cell already taken moves the index on for the other one.
 */
#include "qencc_fixedqueueindexmanager.h"

#include <algorithm>
#include <iomanip>
#include <ostream>
#include <thread>

#include "qors_assert.h"

namespace Tarnwell::qencc {

namespace {

// No combined index has this value, as they stay below 2^31.
constexpr uint32_t NONE = UINT32_MAX;

}  // namespace

// Combined indexes must stay below 2^31, where DISABLED begins, and generation * 4 + state must
// fit into 32 bits. Capacity 1 is held to 2^30 by the second limit.
uint32_t FixedQueueIndexManager::generationCount(uint32_t capacity) {
    return std::min((1u << 31) / capacity, 1u << 30);
}

uint32_t FixedQueueIndexManager::checked(uint32_t capacity) {
    QORS_ASSERT_OPT(0 < capacity);
    QORS_ASSERT_OPT(capacity <= k_MAX_CAPACITY);
    return capacity;
}

// The capacity is checked before generationCount() divides by it, as members are initialized in
// the order of their declaration. The zeroed cells stand for generation 0, EMPTY.
FixedQueueIndexManager::FixedQueueIndexManager(uint32_t capacity, uint32_t maxGenerations)
    : d_capacity(checked(capacity)),
      d_maxGeneration(std::min(generationCount(capacity), maxGenerations) - 1),
      d_maxIndex((d_maxGeneration + 1) * capacity - 1),
      d_cells(new std::atomic<uint32_t>[capacity] {}) {}

int FixedQueueIndexManager::reservePushIndex(uint32_t* generation, uint32_t* index) {
    for (uint32_t lastFull = NONE;;) {
        const uint32_t next = d_pushIndex;
        if (next & DISABLED) return -1;
        *generation = next / d_capacity;
        *index = next % d_capacity;
        uint32_t found = cell(*generation, EMPTY);
        if (d_cells[*index].compare_exchange_strong(found, cell(*generation, WRITING))) {
            advance(d_pushIndex, next);
            return 0;
        }
        if (!isOfRoundBefore(found, *generation)) {
            advance(d_pushIndex, next);  // for the thread that took the cell
            continue;
        }
        // READING means that a pop is about to free the cell, so the thread tries again. In
        // another state the queue counts as full, but only when a second look finds the push index
        // unchanged.
        if (stateOf(found) != READING) {
            if (next == lastFull) return 1;
            lastFull = next;
        }
        std::this_thread::yield();
    }
}

void FixedQueueIndexManager::commitPushIndex(uint32_t generation, uint32_t index) {
    // A plain store is enough, since other threads leave a cell in WRITING alone. The item must be
    // in place before, as a pop may take it from here on.
    d_cells[index] = cell(generation, FULL);
}

int FixedQueueIndexManager::reservePopIndex(uint32_t* generation, uint32_t* index) {
    for (uint32_t lastEmpty = NONE;;) {
        const uint32_t next = d_popIndex;
        *generation = next / d_capacity;
        *index = next % d_capacity;
        uint32_t found = cell(*generation, FULL);
        if (d_cells[*index].compare_exchange_strong(found, cell(*generation, READING))) {
            advance(d_popIndex, next);
            return 0;
        }
        // The cell hasn't even been freed from the last round, so nothing can have been pushed for
        // this one.
        if (isOfRoundBefore(found, *generation)) return 1;
        if (found == cell(*generation, READING)) {
            advance(d_popIndex, next);  // for the thread that took the cell
            continue;
        }
        // A cell in WRITING doesn't count as empty: the pop yields and waits for that push to
        // commit.
        if (found == cell(*generation, EMPTY)) {
            if (next == lastEmpty) return 1;
            lastEmpty = next;
        }
        std::this_thread::yield();
    }
}

void FixedQueueIndexManager::commitPopIndex(uint32_t generation, uint32_t index) {
    d_cells[index] = cell(generation == d_maxGeneration ? 0 : generation + 1, EMPTY);
}

// Unless another thread has done so. The push index may have been disabled meanwhile.
void FixedQueueIndexManager::advance(std::atomic<uint32_t>& index, uint32_t from) {
    const uint32_t to = from == d_maxIndex ? 0 : from + 1;
    // If the push index is disabled, the first exchange fails and loads the bit into found, and
    // the next one keeps it: 3 with the bit becomes 4 with the bit.
    uint32_t found = from;
    while (!index.compare_exchange_strong(found, to | (found & DISABLED)) && (found & ~DISABLED) == from) {
    }
}

uint32_t FixedQueueIndexManager::length() const {
    int64_t result = int64_t{d_pushIndex & ~DISABLED} - d_popIndex;
    // The push index may have wrapped before the pop index. With a highest index of 5, push at 1
    // and pop at 4 give -3, and adding 6 makes it 3.
    if (result < -int64_t{d_maxIndex / 2}) result += int64_t{d_maxIndex} + 1;
    // The two were not read at one moment.
    return result < 0 || result > d_capacity ? 0 : static_cast<uint32_t>(result);
}

void FixedQueueIndexManager::print(std::ostream& stream) const {
    static const char* const names[] = {"EMPTY", "WRITING", "FULL", "READING"};
    const uint32_t push = d_pushIndex & ~DISABLED, pop = d_popIndex;
    const std::pair<const char*, uint32_t> values[] = {
        {"capacity", d_capacity},
        {"enabled", isEnabled()},
        {"maxGeneration", d_maxGeneration},
        {"maxCombinedIndex", d_maxIndex},
        {"pushGeneration", push / d_capacity},
        {"pushIndex", push % d_capacity},
        {"popGeneration", pop / d_capacity},
        {"popIndex", pop % d_capacity},
    };
    for (const auto& [name, value] : values) stream << '\n' << std::setw(16) << name << ": " << value;
    stream << '\n';
    for (uint32_t i = 0; i < d_capacity; ++i) {
        // Read once, so that the generation and state printed belong together; different cells may
        // still show different moments.
        const uint32_t cell = d_cells[i];
        const bool isPush = i == push % d_capacity, isPop = i == pop % d_capacity;
        stream << std::setw(8) << i << ": { " << std::left << std::setw(3) << cell / 4 << " | " << std::setw(7)
               << names[stateOf(cell)] << std::right << " }"
               << (isPush && isPop ? " <-- push & pop"
                   : isPush        ? " <-- push"
                   : isPop         ? " <-- pop"
                                   : "")
               << '\n';
    }
}

}  // namespace Tarnwell::qencc
