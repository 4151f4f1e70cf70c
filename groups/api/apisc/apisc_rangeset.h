// Closed ranges of numbers, each with a value. They never overlap, and ranges that touch have different values.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>

namespace Tarnwell::apisc {

class RangeSet {
public:
    struct Range {
        uint64_t begin;
        uint64_t end;
        int value;
        bool operator==(const Range&) const = default;
    };
    struct Difference;

    // What was there keeps its value before begin and after end. A range that ends before it begins is logged and left
    // out.
    void doAddRangeValue(uint64_t begin, uint64_t end, int value);
    void removeRange(uint64_t begin, uint64_t end);
    void removeAll() { d_ranges.clear(); }

    size_t numRanges() const { return d_ranges.size(); }
    uint64_t numCovered() const;

    // Calls function(const Range&) for each range, in ascending order.
    template <class Function>
    void forEach(Function function) const {
        for (const auto& [end, range] : d_ranges) function(range);
    }

    static Difference difference(const RangeSet& before, const RangeSet& after);

    bool operator==(const RangeSet&) const = default;

private:
    void insertMerged(Range range);

    std::map<uint64_t, Range> d_ranges;  // by their ends
};

struct RangeSet::Difference {
    RangeSet removed;         // all with value 0
    RangeSet addedOrChanged;  // with their new values
};

}  // namespace Tarnwell::apisc
