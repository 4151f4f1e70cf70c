/*
 * Checks the text that an identity prints together with its connection; only userNumber is set, so
 * P shows its default, -1.
 */
#include "apism_identitywithsession.h"

#include <gtest/gtest.h>

using namespace Tarnwell::apism;
using testing::PrintToString;

TEST(IdentityWithSession, printsWhoHasComeFromWhere) {
    IdentityWithSession identity{{.userNumber = 5}, {}};
    identity.sessionInfo.asid = 7;
    identity.sessionInfo.firmNumber = 9001;
    EXPECT_EQ(PrintToString(identity),
              "U=5,P=-1, delivery point A=7,F=9001, session info = { " + PrintToString(identity.sessionInfo) + " }");
}
