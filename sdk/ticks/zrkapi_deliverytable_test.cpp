/*
 * Tests the table through its public calls: the order and sharing of one list, the move of a
 * record between streams, many streams compared with a std::map, and the moment at which
 * correlation ids are released. Each record from makeRecord() has a higher data set id than the
 * one before.
 */
#include "zrkapi_deliverytable.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

using namespace Tarnwell;

namespace {

constexpr ConnectionContext connection{0, 1};

// The ids start at 1, which leaves 0 to mean no record. The table never reads the service, so null
// will do.
TickDeliveryInfo makeRecord(const OwnedCorrelationId& id = {}) {
    static int64_t lastId = 0;
    return {id, nullptr, ++lastId};
}

std::vector<int64_t> idsOf(const TickDeliveryList& list) {
    std::vector<int64_t> ids;
    for (size_t i = 0; i < list.size(); ++i) ids.push_back(list[i].dataSetId);
    return ids;
}

}  // namespace

TEST(DeliveryTable, replacesTheListOfOneStream) {
    DeliveryTable table;
    const auto first = makeRecord(), second = makeRecord();
    // The later record goes in first, so that the next insertion has to replace d_first.
    EXPECT_TRUE(table.add({-5, connection}, second));
    EXPECT_FALSE(table.add({-5, connection}, second));
    EXPECT_TRUE(table.add({-5, connection}, first));
    EXPECT_EQ(table.find({-5, {0, 2}}), nullptr);
    // The same stream as -5, since the id is converted to unsigned. Holding this list forces the
    // removal below to work on a copy.
    const TickDeliveryListPtr before = table.find({uint64_t{0} - 5, connection});

    EXPECT_TRUE(table.remove({-5, connection}, first.dataSetId));
    EXPECT_FALSE(table.remove({-5, connection}, first.dataSetId));
    EXPECT_EQ(idsOf(*table.find({-5, connection})), std::vector{second.dataSetId});
    EXPECT_EQ(idsOf(*before), (std::vector{first.dataSetId, second.dataSetId}));

    EXPECT_TRUE(table.remove({-5, connection}, second.dataSetId));
    EXPECT_FALSE(table.removeStream({-5, connection}));
    EXPECT_EQ(table.numStreams(), 0u);
}

TEST(DeliveryTable, movesARecordToOneStream) {
    DeliveryTable table;
    const auto record = makeRecord();
    EXPECT_FALSE(table.update({3, connection}, record));
    table.add({1, connection}, record), table.add({2, connection}, record);
    EXPECT_TRUE(table.update({3, connection}, record));
    EXPECT_EQ(table.numStreams(), 1u);
    EXPECT_NE(table.find({3, connection}), nullptr);
}

TEST(DeliveryTable, findsEveryStreamWhileOthersComeAndGo) {
    DeliveryTable table;
    std::map<uint64_t, TickDeliveryInfo> expected;
    std::mt19937 random;
    for (int step = 0; step < 5000; ++step) {
        // The low 32 bits are all zero, so without mixing every stream would have the same home.
        // The generator has its default seed, and each run takes the same steps.
        const uint64_t id = uint64_t{random() % 300} << 32;
        if (expected.erase(id)) {
            ASSERT_TRUE(table.removeStream({id, connection}));
        } else {
            ASSERT_TRUE(table.add({id, connection}, expected[id] = makeRecord()));
        }
    }
    std::vector<DeliveryTable::Lookup> lookups;
    for (uint64_t id = 0; id < 300; ++id) lookups.push_back({id << 32});
    table.find(connection, lookups);
    // Compared before the loop below, whose expected[id] adds an empty record for each absent
    // stream.
    EXPECT_EQ(table.numStreams(), expected.size());
    for (const auto& [id, list] : lookups) EXPECT_EQ(list ? idsOf(*list)[0] : 0, expected[id].dataSetId);
}

TEST(DeliveryTable, callsTheApplicationOnlyWhenItHasUnlocked) {
    // Static, because the manager is a plain function pointer and its lambda can't capture
    // anything.
    static DeliveryTable table;
    static int numReleased;
    zrkapi_CorrelationId id{};
    id.valueType = ZRKAPI_CORRELATION_POINTER;
    id.value.pointerValue.manager = [](zrkapi_ManagedPointer*, const zrkapi_ManagedPointer* source, int) {
        // A call without a source is a release. numStreams() needs the mutex, so a release under
        // the lock couldn't get through. Copies that end while the stream is still there don't
        // count.
        numReleased += !source && table.numStreams() == 0;
        return 0;
    };
    numReleased = 0;
    const SubscriptionRegistryStreamId stream{1, connection};
    table.add(stream, makeRecord(id));
    const int64_t dataSetId = idsOf(*table.find(stream))[0];
    table.remove(stream, dataSetId);
    table.add(stream, makeRecord(id));
    table.removeStream(stream);
    table.add(stream, makeRecord(id));
    table.clear();
    // One each for remove(), removeStream() and clear().
    EXPECT_EQ(numReleased, 3);
}
