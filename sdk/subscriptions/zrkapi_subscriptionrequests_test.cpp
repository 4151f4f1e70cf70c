#include "zrkapi_subscriptionrequests.h"

#include <gtest/gtest.h>

#include "zrkapi_testsubscriptions.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.test.subscriptionrequests");

// Without an engine: the test decides what becomes of each answer.
struct SubscriptionRequestsTest : testing::Test, SubscriptionWorld {
    SubscriptionRequestsTest() : SubscriptionWorld(ROUTED) {}

    static SubscriptionPtr makeSubscription(const std::string& topic) {
        const auto subscription = std::make_shared<SubscriptionInfo>();
        subscription->requestInfo = {std::make_shared<const std::string>(topic), false,
                                     std::make_shared<const std::string>(), std::nullopt, service()};
        return subscription;
    }

    // What leaves.
    Lines packets() {
        for (const auto& job : std::exchange(jobs, {})) job();
        return sent();
    }

    Bundler::ResultCallbacks callbacks() {
        const auto take = [this](RequestResult::Type, auto outcomes) {
            for (const auto& [id, result] : outcomes) answered.push_back(*requests.take(id, "answer"));
            return true;
        };
        return {take, take, take, take, take, take};
    }

    StreamTable streams;
    std::list<std::function<void()>> jobs;
    SubscriptionRequests::Requests answered;
    int numRetriesPlanned = 0;
    SubscriptionRequests requests{context,
                                  settings,
                                  streams,
                                  zrkLogScope.linked(),
                                  callbacks(),
                                  &jobs,
                                  [this] { return ++numRetriesPlanned, true; }};
};

TEST_F(SubscriptionRequestsTest, WhatFailsGoesToTheNextServerAndThenWaitsForAServerOrAWhile) {
    const SubscriptionPtr subscriptions[] = {makeSubscription("B"), makeSubscription("A")};
    SubscriptionRequests::Requests first;
    for (const auto& subscription : subscriptions) {
        first.emplace_back(Bundler::RESOLVE_AND_ROUTE, OperationType::SUBSCRIBE, subscription);
    }
    requests.sendRoutable(std::move(first));
    EXPECT_EQ(packets(), Lines{"a Resolve A B via a b"});

    const auto failThere = [&] {
        answer({RequestResult::ERROR_COMM});
        SubscriptionRequests::FollowUps followUps;
        followUps.withoutEndpoint = std::exchange(answered, {});
        requests.send(&followUps);
    };
    failThere();
    EXPECT_EQ(packets(), Lines{"b Resolve A B via b"});
    failThere();
    EXPECT_EQ(packets(), Lines());
    requests.sendUnreached();
    EXPECT_EQ(packets(), Lines{"a Resolve A B via a b"});
    failThere(), packets(), failThere();
    EXPECT_EQ(numRetriesPlanned, 2);

    subscriptions[0]->state = SubscriptionInfo::TERMINATED;
    requests.connectionUp();
    EXPECT_TRUE(requests.sendWaiting({}).empty());
    EXPECT_EQ(packets(), Lines{"a Resolve A via a b"});
}

}  // namespace
}  // namespace Tarnwell
