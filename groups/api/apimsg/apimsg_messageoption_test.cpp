#include "apimsg_messageoption.h"

#include <gtest/gtest.h>

#include <sstream>

namespace Tarnwell::apimsg {
namespace {

TEST(AddressStack, returnsTheNewestAddressFirst) {
    AddressStack sent;
    ASSERT_EQ(0, sent.push({0, "12345678"}));
    ASSERT_EQ(0, sent.push({258, "abcde"}));
    EXPECT_EQ(std::string_view("\0\3\1\2abcde\0\0\0\0\3\0\00012345678", 24), sent.bytes());
    EXPECT_EQ(-1, sent.push({1, std::string(262137, 'x')}));

    std::ostringstream text;
    sent.print(text);
    EXPECT_EQ("ROLE:258 DATA:6162636465000000 ROLE:0 DATA:3132333435363738 ", text.str());

    AddressStack received(sent.bytes());
    EXPECT_EQ(sent, received);
    AddressStack::Item item;
    EXPECT_EQ(0, received.pop(&item));
    EXPECT_EQ((AddressStack::Item{258, {"abcde\0\0\0", 8}}), item);
    EXPECT_LT(received, sent);
    EXPECT_EQ(0, received.push(item));  // from the stack itself
    EXPECT_EQ(sent, received);
    EXPECT_EQ(0, received.pop(&item));
    EXPECT_EQ(0, received.pop(&item));
    EXPECT_EQ(-1, received.pop(&item));
}

TEST(AddressStack, refusesDamagedItems) {
    for (const std::string_view damaged : {"\0\3\0\1abcd", "\0\0\0\1abcd", "\0\1"}) {
        AddressStack stack(std::string_view(damaged.data(), damaged.data()[1] == 1 ? 2 : 8));
        const AddressStack before = stack;
        AddressStack::Item item;
        EXPECT_EQ(-1, stack.pop(&item));
        EXPECT_EQ(before, stack);
    }
}

}  // namespace
}  // namespace Tarnwell::apimsg
