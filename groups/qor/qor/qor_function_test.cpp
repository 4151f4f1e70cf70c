/*
 * Checks function through what can be seen from outside: results, emptiness and the number of
 * callables alive. One sequence of copies, moves and assignments runs twice, with a callable small
 * enough for the place inside and with one that needs the heap. The other tests cover the kinds of
 * callables, the ways of being empty, and a callable whose destructor writes to the function that
 * held it.
 */
#include "qor_function.h"

#include <gtest/gtest.h>

#include <array>
#include <string>

using Tarnwell::qor::function;

namespace {

// Counts how many of it are alive.
template <size_t SIZE>
struct Tracked {
    explicit Tracked(int* alive) : d_alive(alive) { ++*d_alive; }
    Tracked(const Tracked& other) : d_alive(other.d_alive), d_calls(other.d_calls) { ++*d_alive; }
    Tracked(Tracked&& other) noexcept : d_alive(other.d_alive), d_calls(other.d_calls) { ++*d_alive; }
    ~Tracked() { --*d_alive; }
    int operator()(int number) { return d_calls += number; }

    int* d_alive;
    int d_calls = 0;
    // Decides where the callable is kept: with pointers of 8 bytes, SIZE 1 makes 16 bytes, which
    // stay in place, and SIZE 100 makes 112, more than the 48 there are.
    std::array<char, SIZE> d_load{};
};

template <size_t SIZE>
void copiesMovesAndDestroys() {
    int alive = 0;
    {
        function<int(int)> first = Tracked<SIZE>(&alive);
        EXPECT_EQ(first(2), 2);
        function<int(int)> second = first;
        // The copy took the sum of 2 with it and goes on to 5, while the first one goes from 2 to
        // 3 on its own.
        EXPECT_EQ(second(3), 5);
        EXPECT_EQ(first(1), 3);
        EXPECT_EQ(alive, 2);
        // Moving leaves two alive, and the sum of 5 comes along: the next call gives 6.
        const function<int(int)> third = std::move(second);
        EXPECT_FALSE(second);
        EXPECT_EQ(third(1), 6);
        first = third;
        EXPECT_EQ(first(0), 6);
        first = std::move(first);
        EXPECT_EQ(first(0), 6);
        first = nullptr;
        // The one in third is left; first and second are empty.
        EXPECT_EQ(alive, 1);
    }
    EXPECT_EQ(alive, 0);
}

int twice(int number) { return 2 * number; }

}  // namespace

TEST(Function, ownsWhatItHoldsInPlaceAndOnTheHeap) {
    copiesMovesAndDestroys<1>();
    copiesMovesAndDestroys<100>();
}

TEST(Function, holdsWhateverCanBeCalled) {
    EXPECT_EQ(function<int(int)>(twice)(4), 8);
    EXPECT_EQ(function<int(int)>(std::function<int(int)>(twice))(4), 8);
    EXPECT_EQ(function<size_t(const std::string&)>(&std::string::size)("four"), 4u);
    // A unique_ptr can't be copied, so this compiles only if the argument is moved all the way
    // through.
    function<void(std::unique_ptr<int>)> taker = [](std::unique_ptr<int> number) { EXPECT_EQ(*number, 7); };
    taker(std::make_unique<int>(7));
    function<void(int)> dropsTheResult = twice;
    dropsTheResult(1);
}

TEST(Function, isEmptyWhenMadeFromNothing) {
    int (*const noFunction)(int) = nullptr;
    for (const function<int(int)>& empty :
         {function<int(int)>(), function<int(int)>(nullptr), function<int(int)>(noFunction),
          function<int(int)>(std::function<int(int)>())}) {
        EXPECT_FALSE(empty);
        EXPECT_EQ(empty, nullptr);
        EXPECT_THROW(empty(1), std::bad_function_call);
    }
}

TEST(Function, mayBeReplacedByTheDestructorOfWhatItHolds) {
    function<void()> callback;
    // Runs while the assignment of nullptr below destroys the lambda, and assigns to the same
    // callback once more. By then callback is already empty, so the inner assignment finds nothing
    // to destroy a second time.
    const auto clear = [](function<void()>* target) { *target = nullptr; };
    callback = [guard = std::shared_ptr<function<void()>>(&callback, clear)] {};
    callback = nullptr;
    EXPECT_FALSE(callback);
}
