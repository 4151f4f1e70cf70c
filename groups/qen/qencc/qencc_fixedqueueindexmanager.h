// Tells any number of threads, without a lock, which cell of a bounded queue they may write or read next.
#pragma once

#include <atomic>
#include <cstdint>
#include <iosfwd>
#include <memory>

namespace Tarnwell::qencc {

// Who has reserved a cell commits it when the element has been moved in or out. The queue goes round its cells again
// and again: a cell's generation counts the rounds, so that no thread that comes late takes it for that of another
// round.
class FixedQueueIndexManager {
public:
    static constexpr uint32_t k_MAX_CAPACITY = 1 << 30;

    static uint32_t generationCount(uint32_t capacity);  // as many as fit into an index

    // Fewer generations than there may be serve tests only.
    explicit FixedQueueIndexManager(uint32_t capacity, uint32_t maxGenerations = UINT32_MAX);

    [[nodiscard]] int reservePushIndex(uint32_t* generation, uint32_t* index);  // 0, 1 full, -1 disabled
    void commitPushIndex(uint32_t generation, uint32_t index);
    [[nodiscard]] int reservePopIndex(uint32_t* generation, uint32_t* index);  // 0, 1 empty
    void commitPopIndex(uint32_t generation, uint32_t index);

    // Of pushing; popping goes on.
    void disable() { d_pushIndex |= DISABLED; }
    void enable() { d_pushIndex &= ~DISABLED; }
    bool isEnabled() const { return !(d_pushIndex & DISABLED); }

    uint32_t capacity() const { return d_capacity; }
    uint32_t length() const;
    void print(std::ostream& stream) const;

private:
    enum State : uint32_t { EMPTY, WRITING, FULL, READING };

    static constexpr uint32_t DISABLED = 1u << 31;  // in the push index

    static uint32_t checked(uint32_t capacity);
    static uint32_t cell(uint32_t generation, State state) { return generation * 4 + state; }
    static State stateOf(uint32_t cell) { return State(cell % 4); }

    bool isOfRoundBefore(uint32_t cell, uint32_t generation) const {
        return cell / 4 == (generation == 0 ? d_maxGeneration : generation - 1);
    }
    void advance(std::atomic<uint32_t>& index, uint32_t from);

    const uint32_t d_capacity;
    const uint32_t d_maxGeneration;
    const uint32_t d_maxIndex;
    const std::unique_ptr<std::atomic<uint32_t>[]> d_cells;

    // generation * capacity + index of the cell. Apart, as threads that push and threads that pop change them.
    alignas(64) std::atomic<uint32_t> d_pushIndex{0};
    alignas(64) std::atomic<uint32_t> d_popIndex{0};
};

}  // namespace Tarnwell::qencc
