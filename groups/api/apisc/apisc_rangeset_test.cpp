#include "apisc_rangeset.h"

#include <gmock/gmock.h>

#include <random>

using Tarnwell::apisc::RangeSet;
using Range = RangeSet::Range;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr uint64_t maximum = UINT64_MAX;

RangeSet makeSet(std::initializer_list<Range> ranges) {
    RangeSet set;
    for (const Range& range : ranges) set.doAddRangeValue(range.begin, range.end, range.value);
    return set;
}

std::vector<Range> rangesOf(const RangeSet& set) {
    std::vector<Range> ranges;
    set.forEach([&](const Range& range) { ranges.push_back(range); });
    return ranges;
}

}  // namespace

TEST(RangeSet, mergesRangesThatTouchAndHaveOneValue) {
    EXPECT_THAT(rangesOf(makeSet({{10, 20, 1}, {21, 30, 1}})), ElementsAre(Range{10, 30, 1}));
    EXPECT_THAT(rangesOf(makeSet({{10, 20, 1}, {30, 40, 1}, {21, 29, 1}})), ElementsAre(Range{10, 40, 1}));
    EXPECT_THAT(rangesOf(makeSet({{10, 20, 1}, {21, 30, 2}})), ElementsAre(Range{10, 20, 1}, Range{21, 30, 2}));
    EXPECT_THAT(rangesOf(makeSet({{0, 0, 1}, {maximum, maximum, 1}})),
                ElementsAre(Range{0, 0, 1}, Range{maximum, maximum, 1}));
}

TEST(RangeSet, overridesWhatANewRangeCovers) {
    const RangeSet set = makeSet({{10, 30, 1}, {15, 20, 2}});
    EXPECT_THAT(rangesOf(set), ElementsAre(Range{10, 14, 1}, Range{15, 20, 2}, Range{21, 30, 1}));
    EXPECT_EQ(set.numRanges(), 3u);
    EXPECT_EQ(set.numCovered(), 21u);
    EXPECT_THAT(rangesOf(makeSet({{10, 30, 1}, {15, 20, 1}})), ElementsAre(Range{10, 30, 1}));
}

TEST(RangeSet, refusesARangeThatEndsBeforeItBegins) {
    testing::internal::CaptureStderr();
    EXPECT_THAT(rangesOf(makeSet({{maximum, 3, 1}})), IsEmpty());
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("Not adding malformed range: (max,3)"));
}

TEST(RangeSet, tellsWhatChangedBetweenTwoSets) {
    const auto [removed, added] =
        RangeSet::difference(makeSet({{1, 10, 1}, {20, 30, 1}}), makeSet({{1, 5, 1}, {6, 12, 2}, {25, 25, 1}}));
    EXPECT_THAT(rangesOf(removed), ElementsAre(Range{20, 24, 0}, Range{26, 30, 0}));
    EXPECT_THAT(rangesOf(added), ElementsAre(Range{6, 12, 2}));
}

TEST(RangeSet, agreesWithAPlainArray) {
    std::mt19937 random(1);
    const auto number = [&](int limit) { return int(random() % unsigned(limit)); };
    std::array<int, 40> values{}, before{};
    RangeSet set, beforeSet;
    for (int step = 0; step < 2000; ++step) {
        const int begin = number(40), end = begin + number(40 - begin), value = number(4);
        std::fill(values.begin() + begin, values.begin() + end + 1, value);
        value ? set.doAddRangeValue(begin, end, value) : set.removeRange(begin, end);

        const auto expect = [](const RangeSet& ranges, auto valueAt) {
            RangeSet expected;
            for (int i = 0; i < 40; ++i) {
                if (const int wanted = valueAt(i); wanted >= 0) expected.doAddRangeValue(i, i, wanted);
            }
            ASSERT_EQ(rangesOf(ranges), rangesOf(expected));
        };
        expect(set, [&](int i) { return values[i] ? values[i] : -1; });
        const auto difference = RangeSet::difference(beforeSet, set);
        expect(difference.removed, [&](int i) { return before[i] && !values[i] ? 0 : -1; });
        expect(difference.addedOrChanged, [&](int i) { return values[i] && values[i] != before[i] ? values[i] : -1; });
        if (step % 7 == 0) before = values, beforeSet = set;
    }
}
