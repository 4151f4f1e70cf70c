#include <gtest/gtest.h>

#include "zrkapi_sessionparametersimpl.h"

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
