#include "zrkapi_errorutil.h"

#include <gtest/gtest.h>

#include <new>
#include <string>
#include <thread>

#include "zrkapi_export.h"

using namespace Tarnwell;

TEST(LastError, describesTheLastFailureOfItsThread) {
    EXPECT_EQ(fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Service '%s' not found.", "//a/b"), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), "Service '//a/b' not found.");
    EXPECT_STREQ(zrkapi_getLastErrorDescription(0x6000D), "ZRKAPI_ERROR_ITEM_NOT_FOUND");
    EXPECT_STREQ(zrkapi_getLastErrorDescription(7), "Unknown error code");
    std::thread([] {
        EXPECT_STREQ(zrkapi_getLastErrorDescription(0), "");
        EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), "ZRKAPI_ERROR_ILLEGAL_ARG");
    }).join();
}

TEST(LastError, takesItsOwnTextAsAnArgument) {
    fail(6, "%s", "x%sy");
    fail(6, "[%s]", zrkapi_getLastErrorDescription(6));
    EXPECT_STREQ(zrkapi_getLastErrorDescription(6), "[x%sy]");
}

TEST(LastError, cutsLongTexts) {
    const std::string text(600, 'a');
    fail(6, "%s", text.c_str());
    EXPECT_EQ(zrkapi_getLastErrorDescription(6), text.substr(0, 511));

    zrkapi_ErrorInfo info;
    EXPECT_EQ(zrkapi_getErrorInfo(&info, 6), 0);
    EXPECT_EQ(info.description, text.substr(0, 255));
    EXPECT_EQ(zrkapi_getErrorInfo(&info, 0x7106000D), 0);
    EXPECT_EQ(info.errorClass, 0x60000);
    EXPECT_EQ(zrkapi_getErrorInfo(nullptr, 6), ZRKAPI_ERROR_ILLEGAL_ARG);
}

TEST(Exported, turnsExceptionsIntoErrors) {
    EXPECT_EQ(exported([]() -> int { throw std::bad_alloc(); }), ZRKAPI_ERROR_INTERNAL_ERROR);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(6), "std::bad_alloc");
    EXPECT_EQ(exported([]() -> int { throw 1; }, -1), -1);
    EXPECT_EQ(exported([]() -> const char* { throw 1; }), nullptr);
    exported([] { throw 1; });
    EXPECT_EQ(exported([] { return 7; }), 7);
}

TEST(Arguments, areCheckedInOrder) {
    EXPECT_EQ(nonNull({{"", "a"}, {nullptr, "Null session"}, {nullptr, "c"}}), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(0x20002), "Null session");
    EXPECT_EQ(nonNull({{"", "a"}}), 0);
}
