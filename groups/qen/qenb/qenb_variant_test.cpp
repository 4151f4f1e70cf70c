#include "qenb_variant.h"

#include <gtest/gtest.h>

#include <new>
#include <vector>

namespace Tarnwell::qenb {

TEST(Variant, isLeftWithoutTraceWhereItCannotBeCopied) {
    struct Item {
        Item() = default;
        Item(const Item&) { throw std::bad_alloc(); }
        Item& operator=(const Item&) = default;
    };
    // Of so many types that std::variant finds the destructor in a table, beyond whose end it would read.
    using Value = Variant<std::vector<Item>, int, bool, char, short, long, float, double, int*, bool*, char*, long*>;
    const Value value = std::vector<Item>(1);
    EXPECT_THROW(Value copy(value), std::bad_alloc);

    Value other = 7;
    EXPECT_THROW(other = value, std::bad_alloc);
    EXPECT_EQ(std::get<int>(other), 7);
}

}  // namespace Tarnwell::qenb
