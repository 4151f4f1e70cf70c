#include "zrkapi_recapcorrelationidutil.h"

#include <gmock/gmock.h>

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
