#include "zrkapi_counted.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

using namespace Tarnwell;

namespace {

struct Base : Counted {
    int d_number = 0;
};

struct Thing : Base {
    explicit Thing(bool* alive, bool fails = false) : d_alive(alive) {
        if (fails) throw 1;
        *d_alive = true;
    }
    ~Thing() override { *d_alive = false; }
    bool* d_alive;
};

}  // namespace

TEST(Counted, livesAsLongAsItsReferences) {
    bool alive = false;
    Ref<Thing> ref = make<Thing>(&alive);
    Base* const handle = ref.get();
    EXPECT_EQ(handle->addRef(), 2);
    ref = nullptr;
    EXPECT_TRUE(alive);
    handle->release();
    EXPECT_FALSE(alive);
}

TEST(Counted, isFoundByWeakReferencesWhileItLives) {
    bool alive = false;
    Ref<Thing> ref = make<Thing>(&alive);
    const WeakRef<Thing> weak = ref;
    EXPECT_EQ(weak.lock(), ref);
    const Ref<Base> base = std::move(ref);
    EXPECT_EQ(weak.lock().get(), base.get());
    const_cast<Ref<Base>&>(base) = nullptr;
    EXPECT_FALSE(alive);
    EXPECT_FALSE(weak.lock());
}

TEST(Counted, keepsNoMemoryOfAFailedConstruction) {
    bool alive = false;
    EXPECT_ANY_THROW(make<Thing>(&alive, true));
}

TEST(Counted, isSharedBetweenThreads) {
    bool alive = false;
    Ref<Thing> ref = make<Thing>(&alive);
    const WeakRef<Thing> weak = ref;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&weak] {
            for (int n = 0; n < 10'000; ++n) {
                const Ref<Thing> mine = weak.lock();
                if (!mine) return;
                EXPECT_TRUE(*mine->d_alive);
            }
        });
    }
    ref = nullptr;
    for (auto& thread : threads) thread.join();
    EXPECT_FALSE(alive);
}
