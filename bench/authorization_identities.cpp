// The question that a server asks for every tick and user: has he these 3 of his 5000 entitlements? And what one
// identity costs to authorize, and to authorize again after a reconnection, among few and among many.
#include <benchmark/benchmark.h>

#include <shared_mutex>

#include "zrkapi_testauthorization.h"
#include "zrkapi_testidentity.h"

using namespace Tarnwell;

namespace {

constexpr int NUM_ENTITLEMENTS = 5000;

std::vector<int> entitlementIds() {
    std::vector<int> ids;
    for (int i = 0; i < NUM_ENTITLEMENTS; ++i) ids.push_back(7 * i);
    return ids;
}

struct Ours {
    Ours() {
        authorizeOn(identity, {0, 1});
        identity->setEntitlements({.entitlementIds = entitlementIds()});
    }
    bool has(const int* ids, size_t count) const {
        return zrkapi_Identity_hasEntitlements(identity.get(), service.get(), nullptr, ids, count, nullptr, nullptr);
    }

    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    const Ref<ServiceImpl> service = make<ServiceImpl>(Name("//zrk/prices"));
};

struct Standard {
    Standard() {
        for (const int id : entitlementIds()) set.insert(id);
    }
    [[gnu::noinline]] bool has(const int* ids, size_t count) const {
        const std::shared_lock guard(mutex);
        return std::all_of(ids, ids + count, [&](int id) { return set.contains(id); });
    }

    mutable std::shared_mutex mutex;
    std::unordered_set<int> set;
};

template <class User>
void hasEntitlements(benchmark::State& state) {
    static const User user;
    int next = state.thread_index();
    for (auto _ : state) {
        int ids[3];
        for (int& id : ids) id = 7 * (next = (next + 1777) % NUM_ENTITLEMENTS);
        if (!user.has(ids, 3)) state.SkipWithError("An entitlement is missing");
    }
}

// The time of one iteration is that of one identity.
template <int count>
void authorizeTwice(benchmark::State& state) {
    while (state.KeepRunningBatch(count)) {
        TestAuthorization test;
        test.isRecording = false;
        const RequestImpl request(test.service, *test.service->findOperation("V2"));
        const apimsg::MessageProlog header = test.headerOf(1228);
        const qenbb::Blob answer = qenbb::BlobUtil::copyOf(test.v2Answer(0, {1, 2, 3}));

        const ConnectionContext first = test.up(0);
        for (int i = 0; i < count; ++i) test.send(i, request, make<UserHandleImpl>());
        test.settle();
        for (int i = 0; i < count; ++i) test.proxy.answer(i, RequestResult::FINAL_RESPONSE, header, answer);
        test.down(first);
        test.up(0);
        for (int i = 0; i < count; ++i) test.proxy.answer(count + i, RequestResult::FINAL_RESPONSE, header, answer);
        test.settle();
        if (test.numEvents != count || test.numProgresses != 2 * count) state.SkipWithError("Not all are authorized");
    }
}

BENCHMARK(hasEntitlements<Ours>)->Name("has 3 entitlements/ours");
BENCHMARK(hasEntitlements<Standard>)->Name("has 3 entitlements/libstdc++");
BENCHMARK(hasEntitlements<Ours>)->Name("has 3 entitlements, 8 threads/ours")->Threads(8)->UseRealTime();
BENCHMARK(hasEntitlements<Standard>)->Name("has 3 entitlements, 8 threads/libstdc++")->Threads(8)->UseRealTime();
BENCHMARK(authorizeTwice<1000>)->Name("authorize and reconnect, one of 1000/ours")->UseRealTime();
BENCHMARK(authorizeTwice<10'000>)->Name("authorize and reconnect, one of 10000/ours")->UseRealTime();

}  // namespace
