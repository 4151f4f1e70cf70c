#include "zrkapi_recapcorrelationidutil.h"

#include <gmock/gmock.h>

#include <set>
#include <thread>

using namespace Tarnwell;
using testing::ElementsAre;

TEST(RecapCorrelationId, tellsOnceWhenItsLastCopyHasGone) {
    std::vector<uint64_t> gone;
    OwnedCorrelationId id = RecapCorrelationIdUtil::create([&](uint64_t key) { gone.push_back(key); }, {});
    const uint64_t key = RecapCorrelationIdUtil::key(id);
    OwnedCorrelationId applicationsCopy(static_cast<const zrkapi_CorrelationId&>(id));
    id = {};
    EXPECT_TRUE(gone.empty());
    std::thread([&] { applicationsCopy = {}; }).join();
    EXPECT_THAT(gone, ElementsAre(key));
}

TEST(RecapCorrelationId, leadsToThePendingRequestsWhileTheyAreThere) {
    auto requests = std::make_shared<PendingRecapRequestsMap>();
    const OwnedCorrelationId id = RecapCorrelationIdUtil::create([](uint64_t) {}, requests);
    EXPECT_EQ(RecapCorrelationIdUtil::pendingRequests(id), requests);

    zrkapi_CorrelationId other = id;
    other.value.pointerValue.manager = nullptr;
    EXPECT_FALSE(RecapCorrelationIdUtil::pendingRequests(other));
    EXPECT_FALSE(RecapCorrelationIdUtil::pendingRequests(CorrelationIdUtil::generate()));
    EXPECT_EQ(RecapCorrelationIdUtil::key(CorrelationIdUtil::generate()), 0u);

    requests.reset();
    EXPECT_FALSE(RecapCorrelationIdUtil::pendingRequests(id));
}

TEST(RecapCorrelationId, standsForNothingOnceItsLastCopyHasGone) {
    const auto requests = std::make_shared<PendingRecapRequestsMap>();
    std::atomic<int> numGone = 0;
    const auto create = [&] { return RecapCorrelationIdUtil::create([&](uint64_t) { ++numGone; }, requests); };
    std::set<uint64_t> keys;
    for (int i = 1; i <= 1000; ++i) {
        OwnedCorrelationId id = create();
        const zrkapi_CorrelationId plain = id;  // as an application has it
        std::jthread user([&] {
            const OwnedCorrelationId copy(plain);
            (void)RecapCorrelationIdUtil::pendingRequests(copy);
        });
        id = {};
        user.join();
        EXPECT_EQ(numGone, i);
        EXPECT_FALSE(RecapCorrelationIdUtil::pendingRequests(plain));
        keys.insert(RecapCorrelationIdUtil::key(plain));
    }
    EXPECT_EQ(keys.size(), 1000u);
}
