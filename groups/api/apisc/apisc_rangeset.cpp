#include "apisc_rangeset.h"

#include <algorithm>
#include <string>

#include "qutl_log.h"

namespace Tarnwell::apisc {
namespace {

std::string printBound(uint64_t bound) { return bound == UINT64_MAX ? "max" : std::to_string(bound); }

}  // namespace

void RangeSet::doAddRangeValue(uint64_t begin, uint64_t end, int value) {
    if (begin > end) {
        ZRK_LOG_CATEGORY("RangeSet<Value>::doAddRangeValue");
        ZRK_LOG(ERROR) << "Not adding malformed range: (" << printBound(begin) << "," << printBound(end) << ")";
        return;
    }
    removeRange(begin, end);
    insertMerged({begin, end, value});
}

void RangeSet::removeRange(uint64_t begin, uint64_t end) {
    auto found = d_ranges.lower_bound(begin);
    while (found != d_ranges.end() && found->second.begin <= end) {
        const Range cut = found->second;
        found = d_ranges.erase(found);
        if (cut.begin < begin) d_ranges.insert({begin - 1, {cut.begin, begin - 1, cut.value}});
        if (cut.end > end) {
            d_ranges.insert({cut.end, {end + 1, cut.end, cut.value}});
            return;
        }
    }
}

void RangeSet::insertMerged(Range range) {
    auto next = d_ranges.lower_bound(range.begin);
    if (next != d_ranges.end() && range.end != UINT64_MAX && next->second.begin == range.end + 1 &&
        next->second.value == range.value) {
        range.end = next->second.end;
        next = d_ranges.erase(next);
    }
    if (next != d_ranges.begin()) {
        const auto previous = std::prev(next);
        if (previous->first + 1 == range.begin && previous->second.value == range.value) {
            range.begin = previous->second.begin;
            d_ranges.erase(previous);
        }
    }
    d_ranges.insert({range.end, range});
}

uint64_t RangeSet::numCovered() const {
    uint64_t count = 0;
    forEach([&](const Range& range) { count += range.end - range.begin + 1; });
    return count;
}

RangeSet::Difference RangeSet::difference(const RangeSet& before, const RangeSet& after) {
    Difference difference{{}, after};
    before.forEach([&](const Range& old) {
        difference.removed.doAddRangeValue(old.begin, old.end, 0);
        for (auto found = after.d_ranges.lower_bound(old.begin);
             found != after.d_ranges.end() && found->second.begin <= old.end; ++found) {
            const Range& now = found->second;
            if (now.value != old.value) continue;
            difference.addedOrChanged.removeRange(std::max(old.begin, now.begin), std::min(old.end, now.end));
        }
    });
    after.forEach([&](const Range& now) { difference.removed.removeRange(now.begin, now.end); });
    return difference;
}

}  // namespace Tarnwell::apisc
