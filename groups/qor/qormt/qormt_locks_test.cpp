/*
 * Exercises the locks, semaphores, latch and once-only section, largely by asking from a second
 * thread what the first one's hold still permits. The probes release at once whatever they obtain,
 * so they leave the lock as they found it. Where threads have to meet, a latch, a semaphore or a
 * join orders them, so no test depends on a sleep.
 */
#include <gtest/gtest.h>

#include <future>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "qormt_afterunlocking.h"
#include "qormt_latch.h"
#include "qormt_once.h"
#include "qormt_readerwriterlock.h"
#include "qormt_recursivemutex.h"
#include "qormt_semaphore.h"

using namespace Tarnwell;
using namespace Tarnwell::qormt;
using qors::SystemClockType;
using qors::SystemTime;
using qors::TimeInterval;

namespace {

template <class Function>
auto onOtherThread(Function function) {
    // Without launch::async the function could run on the calling thread inside get(), where a
    // recursive lock would let it in.
    return std::async(std::launch::async, function).get();
}

}  // namespace

TEST(RecursiveMutex, needsAnUnlockForEveryLock) NO_THREAD_SAFETY_ANALYSIS {
    RecursiveMutex mutex;
    // Takes and releases on the same thread, since the mutex belongs to the thread that locked it.
    const auto tryAndUnlock = [&]() NO_THREAD_SAFETY_ANALYSIS {
        const int result = mutex.tryLock();
        if (result == 0) mutex.unlock();
        return result;
    };
    mutex.lock();
    mutex.lock();
    EXPECT_EQ(mutex.tryLock(), 0);
    // Three locks are held, so the probe fails with 3, 2 and 1 of them left; only the third
    // unlock() lets it in.
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(onOtherThread(tryAndUnlock), 1);
        mutex.unlock();
    }
    EXPECT_EQ(onOtherThread(tryAndUnlock), 0);
}

TEST(AfterUnlocking, isWhenTheOutermostOneEnds) {
    std::string done;
    const auto work = [&](char name) { return [&done, name] { done += name; }; };
    // With no AfterUnlocking alive the work is refused and dropped: 'a' doesn't turn up in done
    // later.
    EXPECT_FALSE(AfterUnlocking::leave(work('a')));
    {
        const AfterUnlocking outer;
        {
            const AfterUnlocking inner;
            EXPECT_TRUE(AfterUnlocking::leave(work('b')));
        }
        EXPECT_TRUE(AfterUnlocking::leave(work('c')));
        // Scopes count per thread: outer lives on this one, so the other thread is refused.
        EXPECT_FALSE(onOtherThread([&] { return AfterUnlocking::leave(work('d')); }));
        // The end of inner has run nothing, because outer is still alive.
        EXPECT_EQ(done, "");
    }
    // Both pieces of work ran when outer ended, in the order in which they were handed over.
    EXPECT_EQ(done, "bc");
    EXPECT_FALSE(AfterUnlocking::leave(work('e')));
}

TEST(Semaphore, letsThroughOneThreadForEveryUnit) {
    Semaphore semaphore(1), done;
    // Uses up the initial unit, so that the other thread depends on what is posted below.
    semaphore.wait();
    // Counts of zero or less add no units.
    semaphore.post(0);
    semaphore.post(-1);
    std::thread other([&] {
        // The thread reports only after three units, so done.wait() returns only if post(3) gave
        // all of them.
        for (int i = 0; i < 3; ++i) semaphore.wait();
        done.post();
    });
    semaphore.post(3);
    done.wait();
    other.join();
}

TEST(TimedSemaphore, waitsUntilATimeOfItsClock) {
    for (auto clock : {SystemClockType::e_REALTIME, SystemClockType::e_MONOTONIC}) {
        TimedSemaphore semaphore(clock);
        const TimeInterval now = SystemTime::now(clock);
        // There is no unit and the time has already passed.
        EXPECT_EQ(semaphore.timedWait(now), -1);
        semaphore.post(2);
        // A unit that is there is taken even though the deadline is over. Of the 2 posted, one
        // goes here and one to wait(), which leaves 0 for the timed wait below.
        EXPECT_EQ(semaphore.timedWait(now), 0);
        semaphore.wait();
        std::thread other([&] { semaphore.post(); });
        // The 60 seconds only keep a lost post from hanging the test; normally the other thread's
        // unit ends the wait at once.
        EXPECT_EQ(semaphore.timedWait(now + TimeInterval(60, 0)), 0);
        other.join();
    }
}

TEST(Latch, opensAtZeroOrBelow) {
    // 2 opens the latch exactly, 5 goes past zero and has to stop there.
    for (int arrivals : {2, 5}) {
        Latch latch(2);
        std::thread waiter([&] { latch.wait(); });
        // One second after the clock's epoch is long gone, so the result depends on the count
        // alone: -1 while it is 2, and 0 once it has come down.
        EXPECT_EQ(latch.timedWait(TimeInterval(1, 0)), -1);
        EXPECT_FALSE(latch.tryWait());
        latch.countDown(arrivals);
        EXPECT_TRUE(latch.tryWait());
        EXPECT_EQ(latch.timedWait(TimeInterval(1, 0)), 0);
        // The waiter uses the latch, so it has to end before the latch goes out of scope.
        waiter.join();
    }
    Latch latch(2);
    std::thread other([&] { latch.arriveAndWait(); });
    // Neither thread gets past this before both have arrived, so the count is 0 afterwards.
    latch.arriveAndWait();
    other.join();
    EXPECT_EQ(latch.currentCount(), 0);
}

TEST(ReaderWriterMutex, excludesWriters) {
    ReaderWriterMutex mutex;
    // The two counters differ only between the two increments of a writer, so a reader let in at
    // that moment would see them unequal.
    int64_t first = 0, second = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 1000; ++round) {
                if (round % 4 == 0) {
                    WriteLockGuard guard(mutex);
                    ++first;
                    ++second;
                } else {
                    ReadLockGuard guard(mutex);
                    EXPECT_EQ(first, second);
                }
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    // Each of 4 threads writes in rounds 0, 4, ... 996, which makes 250 writes each.
    EXPECT_EQ(first, 1000);
}

TEST(ReaderWriterLock, tellsWhatCanBeTaken) NO_THREAD_SAFETY_ANALYSIS {
    ReaderWriterLock lock;
    const auto tryRead = [&]() NO_THREAD_SAFETY_ANALYSIS {
        const int result = lock.tryLockRead();
        if (result == 0) lock.unlock();
        return result;
    };
    const auto tryWrite = [&]() NO_THREAD_SAFETY_ANALYSIS {
        const int result = lock.tryLockWrite();
        if (result == 0) lock.unlock();
        return result;
    };
    const auto tryUpgrade = [&]() NO_THREAD_SAFETY_ANALYSIS {
        // This blocks while another thread writes, so the probe is used only where readers can
        // come in.
        lock.lockRead();
        const int result = lock.tryUpgradeToWriteLock();
        lock.unlock();
        return result;
    };
    // Expected results of tries from another thread, 0 for taken and 1 for refused. A reservation
    // looks like a shared lock from there: readers come in, writers don't.
    const struct {
        const char* held;
        void (ReaderWriterLock::*take)();
        int read, write;
    } cases[] = {
        {"shared", &ReaderWriterLock::lockRead, 0, 1},
        {"reserved", &ReaderWriterLock::lockReadReserveWrite, 0, 1},
        {"exclusive", &ReaderWriterLock::lockWrite, 1, 1},
    };
    for (const auto& c : cases) {
        (lock.*c.take)();
        EXPECT_EQ(onOtherThread(tryRead), c.read) << c.held;
        EXPECT_EQ(onOtherThread(tryWrite), c.write) << c.held;
        lock.unlock();
        // Writing needs the reservation as well as the inner lock, so a 0 here shows that unlock()
        // gave back both.
        EXPECT_EQ(onOtherThread(tryWrite), 0) << c.held;
    }

    lock.lockReadReserveWrite();
    // The reservation is taken, so the other reader can't upgrade; it keeps its read lock, which
    // the probe then releases.
    EXPECT_EQ(onOtherThread(tryUpgrade), 1);
    // This thread has the reservation already, so no writer can have come in between.
    EXPECT_EQ(lock.upgradeToWriteLock(), 0);
    EXPECT_EQ(onOtherThread(tryRead), 1);
    lock.unlock();
    EXPECT_EQ(onOtherThread(tryUpgrade), 0);
}

TEST(ReaderWriterLock, upgradesReadersInTurn) {
    ReaderWriterLock lock;
    Latch bothRead(2);
    int writes = 0;
    const auto upgrade = [&]() NO_THREAD_SAFETY_ANALYSIS {
        lock.lockRead();
        // Both threads hold a read lock before either upgrades. The one that gets the reservation
        // then waits for the other to leave, and the other has to give up its read lock and queue,
        // which yields 1.
        bothRead.arriveAndWait();
        const int result = lock.upgradeToWriteLock();
        // Counted with the write lock held, so the plain int gives the true order of the writers.
        const int order = writes++;
        lock.unlock();
        return std::pair(order, result);
    };
    auto other = std::async(std::launch::async, upgrade);
    // The upgrade here has to come before get(): the other thread waits at the latch for this one.
    const std::pair<int, int> mine = upgrade(), others = other.get();
    // The first to write had nobody before it, the second had.
    EXPECT_EQ(mine.first, mine.second);
    EXPECT_EQ(others.first, others.second);
    EXPECT_NE(mine.first, others.first);
}

TEST(QLock, excludesOthersAndKnowsItsHolder) NO_THREAD_SAFETY_ANALYSIS {
    static constinit QLock lock;
    {
        QLockGuard guard(lock);
        // The guard itself holds the lock, which is told apart from another guard holding it.
        EXPECT_EQ(guard.tryLock(), -1);
        QLockGuard other(lock, std::defer_lock);
        // Ownership goes by guard and not by thread, so a second guard on the same thread is
        // refused.
        EXPECT_EQ(other.tryLock(), 1);
        guard.unlock();
        // The end of the block releases it again, or the threads below would wait for ever.
        EXPECT_EQ(other.tryLock(), 0);
    }
    int count = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 1000; ++round) {
                QLockGuard guard(lock);
                // A plain int, so two holders at once could lose increments and miss 4 * 1000.
                ++count;
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(count, 4000);
}

TEST(Once, runsUntilItSucceeds) {
    static constinit Once once;
    int tries = 0;
    const auto enterAndFail = [&] {
        OnceGuard guard(once);
        ASSERT_TRUE(guard.enter());
        ++tries;
        // The guard sees one more exception in flight than at enter(), so it cancels and the
        // section stays open.
        throw std::runtime_error("not yet");
    };
    EXPECT_THROW(enterAndFail(), std::runtime_error);
    {
        OnceGuard guard(once);
        ASSERT_TRUE(guard.enter());
        guard.cancel();
    }
    // Also while an exception of somebody else is in flight.
    struct Destructor {
        int* tries;
        ~Destructor() {
            // Runs during unwinding: one exception is in flight at enter() and still one at the
            // guard's end, so the section counts as done.
            OnceGuard guard(once);
            if (guard.enter()) ++*tries;
        }
    };
    const auto failAfterwards = [&] {
        Destructor destructor{&tries};
        throw std::runtime_error("elsewhere");
    };
    EXPECT_THROW(failAfterwards(), std::runtime_error);
    // One try threw and one succeeded; the cancelled run between them didn't count itself.
    EXPECT_EQ(tries, 2);
    OnceGuard late(once);
    EXPECT_FALSE(late.enter());
}

TEST(Once, holdsOthersBackWhileItRuns) {
    static constinit Once once;
    int runs = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            {
                OnceGuard guard(once);
                if (guard.enter()) ++runs;
            }
            // Holds for the refused threads too, as enter() returns false to them only after the
            // section has ended.
            EXPECT_EQ(runs, 1);
        });
    }
    for (std::thread& thread : threads) thread.join();
}
