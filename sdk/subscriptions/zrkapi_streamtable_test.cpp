#include "zrkapi_streamtable.h"

#include <gtest/gtest.h>

#include <random>

namespace Tarnwell {
namespace {

TEST(StreamTable, FindsEachDataSetOfAStreamWhileOthersComeAndGo) {
    SubscriptionInfo subscription;
    StreamTable table;
    DataSets present[3];  // by the stream's id; their handles are all the same
    std::mt19937 random;
    for (int step = 0; step < 2000; ++step) {
        const size_t id = random() % 3;
        DataSets& own = present[id];
        if (!own.empty() && random() % 2) {
            const auto leaving = own.begin() + ptrdiff_t(random() % own.size());
            table.removeDataSet(*leaving);
            own.erase(leaving);
        } else {
            own.push_back(std::make_shared<DataSetInfo>(&subscription, nullptr, nullptr));
            own.back()->connection = ConnectionContext(0, 1);
            own.back()->stream = {int64_t(id), 7};
            table.insertDataSet(own.back());
        }
        ASSERT_EQ(table.findByStreamId({id, {0, 1}}), own);
        ASSERT_EQ(table.findByStreamHandle(7, {0, 1}).size(),
                  present[0].size() + present[1].size() + present[2].size());
    }
}

}  // namespace
}  // namespace Tarnwell
