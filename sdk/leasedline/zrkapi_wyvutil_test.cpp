#include <gtest/gtest.h>

#include "zrkapi_wyvutilimpl.h"

using namespace Tarnwell;

TEST(WyvUtil, checksItsArgumentsInOrder) {
    SessionParametersImpl sessionOptions;
    const TlsOptionsImpl tlsOptions;
    const struct {
        zrkapi_SessionOptions* sessionOptions;
        const zrkapi_TlsOptions* tlsOptions;
        const char* text;
    } cases[] = {
        {nullptr, nullptr, "Null SessionOptions"},
        {&sessionOptions, nullptr, "Null TlsOptions"},
        {&sessionOptions, &tlsOptions, "Invalid remote (8195)"},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(zrkapi_WyvUtil_getOptionsForLeasedLines(row.sessionOptions, row.tlsOptions, 8195),
                  ZRKAPI_ERROR_ILLEGAL_ARG);
        EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), row.text);
    }
}

TEST(WyvUtil, beginsWithAnyServerAndKeepsTheirOrder) {
    for (const auto& [nanoseconds, expected] : {std::pair(0u, "012345"), {1, "234501"}, {999'999'999, "345012"}}) {
        std::vector<ServerAddress> servers{{"0"}, {"1"}, {"2"}, {"3"}, {"4"}, {"5"}};
        WyvUtilImpl::rotate(&servers, nanoseconds);
        std::string order;
        for (const ServerAddress& server : servers) order += server.host;
        EXPECT_EQ(order, expected) << nanoseconds;
    }
}
