#include "zrkapi_tickbuffercache.h"

#include <gmock/gmock.h>

#include <random>

#include "qenbb_blobutil.h"

using namespace Tarnwell;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

// Payloads are known by their message types.
struct TickCache : testing::Test {
    void add(std::vector<TickBufferCache::Tick> ticks, int payload, size_t size = 10) {
        cache.add(std::move(ticks), payload, qenbb::BlobUtil::copyOf(std::string(size, 'x')), now);
    }
    std::vector<int> from(int64_t topic, uint32_t number) {
        std::vector<int> payloads;
        cache.iterate(topic, number, [&](int payload, auto&) { return payloads.push_back(payload), true; });
        return payloads;
    }

    TickBufferCache cache{5s, 200};
    TickBufferCache::Clock::time_point now;
};

}  // namespace

TEST_F(TickCache, dropsWhatIsAsOldAsItsWindowOrOnePayloadAtItsBudget) {
    add({{1, 1}}, 1);
    now += 5s - 1ns;
    add({{2, 1}}, 2);
    add({}, 3);
    EXPECT_EQ(cache.numTopics(), 2u);
    now += 1ns;
    add({{2, 2}}, 4, 180);  // reaches the budget, but one has expired
    EXPECT_EQ(cache.numTopics(), 1u);
    EXPECT_THAT(from(2, 0), ElementsAre(2, 4));
    add({{2, 3}}, 5);
    EXPECT_THAT(from(2, 0), ElementsAre(4, 5));
    EXPECT_EQ(cache.totalBytes(), 190u);
}

TEST_F(TickCache, walksOverTheEndOfTheNumbers) {
    add({{1, 0xFFFFFFFE}}, 1);
    add({{1, 0xFFFFFFFF}}, 2);
    add({{1, 0x7000000}}, 3);
    EXPECT_THAT(from(1, 0xFFFFFFFF), ElementsAre(2, 3));
    EXPECT_THAT(from(1, 0), ElementsAre(3));
    EXPECT_EQ(cache.iterate(1, 0xFFFFFFFE, [](int, auto&) { return false; }), 1u);
}

TEST_F(TickCache, findsThePayloadFromWhichOnSeveralTopicsAreServed) {
    add({{1, 10}}, 1);
    add({{1, 11}, {2, 20}}, 2);
    add({{2, 21}}, 3);
    const auto found = cache.find(3, 0, cache.find(2, 21, cache.find(1, 11)));
    EXPECT_EQ(found.payloadNumber, 1u);
    EXPECT_FALSE(found.sequenceNumber);
    std::vector<int> payloads;
    cache.iteratePayloads(1, [&](int payload, auto&) { return payloads.push_back(payload), true; });
    EXPECT_THAT(payloads, ElementsAre(2, 3));
}

TEST_F(TickCache, holdsWhatAPlainListHolds) {
    struct Added {
        int payload;
        TickBufferCache::Clock::time_point time;
        int64_t topic, number;  // which doesn't wrap
        bool isHeld;
    };
    std::deque<Added> list;
    const auto held = [&](int64_t topic) {
        std::map<int64_t, int> payloads;
        for (const Added& added : list) {
            if (added.isHeld && added.topic == topic) payloads[added.number] = added.payload;
        }
        return payloads;
    };

    std::mt19937 random(1);
    int64_t last[] = {1000, 0xFFFFFFFFll - 200};
    for (int payload = 0; payload < 2000; ++payload) {
        const int64_t topic = random() % 2, number = last[topic] += int(random() % 8) - 3;
        now += random() % 50 ? 100ms : 4s;
        const size_t before = list.size();
        std::erase_if(list, [&](const Added& added) { return now - added.time >= 5s; });
        if (list.size() == before && 10 * (before + 1) >= 200) list.pop_front();
        const bool isKept = held(topic).empty() || held(topic).begin()->first <= number;
        for (Added& added : list) added.isHeld &= added.topic != topic || added.number != number;
        list.push_back({payload, now, topic, number, isKept});
        add({{topic, uint32_t(number)}}, payload);

        const auto expected = held(topic);
        const int64_t wanted = last[topic] + int(random() % 20) - 15, oldest = expected.begin()->first;
        const bool isWithin = oldest <= wanted && wanted <= expected.rbegin()->first;
        std::vector<int> replay;
        for (const auto& [n, p] : expected) {
            if (isWithin ? n >= wanted : uint32_t(wanted) < uint32_t(oldest)) replay.push_back(p);
        }
        ASSERT_EQ(from(topic, uint32_t(wanted)), replay) << payload;
        ASSERT_EQ(cache.find(topic, uint32_t(wanted)).sequenceNumber,
                  uint32_t(expected.count(wanted) ? wanted : oldest));
        ASSERT_EQ(cache.topicBufferSize(topic), expected.size());
        ASSERT_EQ(cache.payloadBufferSize(), list.size());
    }
    EXPECT_GT(last[1], 0xFFFFFFFFll);
}
