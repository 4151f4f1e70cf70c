#include "zrkapi_sessionparametersimpl.h"

#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <memory>

using namespace Tarnwell;
using testing::EndsWith;
using testing::HasSubstr;

namespace {

constexpr int illegal = ZRKAPI_ERROR_ILLEGAL_ARG, outOfRange = ZRKAPI_ERROR_INDEX_OUT_OF_RANGE;

struct Destroy {
    void operator()(zrkapi_SessionOptions* options) const { zrkapi_SessionOptions_destroy(options); }
    void operator()(zrkapi_TlsOptions* options) const { zrkapi_TlsOptions_destroy(options); }
};

struct SessionOptions : testing::Test {
    const std::unique_ptr<zrkapi_SessionOptions, Destroy> owned{zrkapi_SessionOptions_create()};
    zrkapi_SessionOptions* const options = owned.get();

    std::string print(int level = 0, int spacesPerLevel = -1) const {
        std::string text;
        const auto assign = [](const char* data, int length, void* stream) {
            EXPECT_EQ(*static_cast<std::string*>(stream), "");
            static_cast<std::string*>(stream)->assign(data, length);
            return 1;
        };
        EXPECT_EQ(zrkapi_SessionOptions_print(options, assign, &text, level, spacesPerLevel), 0);
        return text;
    }
    std::string addresses() const {
        std::string text;
        for (const ServerAddress& address : options->serverAddresses) text += address.toString() + ' ';
        return text;
    }
};

}  // namespace

TEST_F(SessionOptions, startWithTheirDefaults) {
    EXPECT_EQ(
        print(),
        "[ defaultServices = \"//zrk/mktdata;//zrk/refdata\" defaultSubscriptionService = \"//zrk/mktdata\""
        " defaultTopicPrefix = \"/ticker/\" allowMultiCorrelatorsPerMsg = false connectTimeout = 5000"
        " clientMode = 0 maxPendingRequests = 1024 autoRestartOnDisconnection = false authenticationOptions = \"\""
        " numStartAttempts = 1 reconnectionInterval = 3000 defaultKeepAliveInactivityTime = 20000"
        " defaultKeepAliveResponseTimeout = 5000 serviceCheckTimeout = 60000 serviceDownloadTimeout = 120000"
        " maxPendingEvents = 10000 slowConsumerWarningHiWaterMark = 0.75 slowConsumerWarningLoWaterMark = 0.5"
        " compat33x = false keepAliveEnabled = true serverAddress = [ [ host = \"127.0.0.1\" port = 8194 ] ]"
        " allowMultipleCorrelatorsPerMsg = false autoRestartOnDisconnection = false"
        " recordSubscriptionDataReceiveTimes = false flushPublishedEventsTimeout = 2000 ]");
}

TEST_F(SessionOptions, printOneLineForEachAttribute) {
    EXPECT_THAT(print(1, 2), testing::StartsWith("  [\n    defaultServices = \""));
    EXPECT_THAT(print(1, 2), HasSubstr("    serverAddress = [\n"
                                       "      [\n"
                                       "        host = \"127.0.0.1\"\n"
                                       "        port = 8194\n"
                                       "      ]\n"
                                       "    ]\n"));
}

TEST_F(SessionOptions, refuseWhatIsOutOfRange) {
    const float nan = std::nanf("");
    const struct {
        std::function<int()> call;
        int code;
        const char* text;
    } cases[] = {
        {[&] { return zrkapi_SessionOptions_setConnectTimeout(options, 0); }, illegal,
         "Timeout is out of range of [1, 120000]"},
        {[&] { return zrkapi_SessionOptions_setConnectTimeout(options, 120001); }, illegal,
         "Timeout is out of range of [1, 120000]"},
        {[&] { return zrkapi_SessionOptions_setConnectTimeout(options, -1); }, illegal,
         "Timeout is out of range of [1, 120000]"},
        {[&] { return zrkapi_SessionOptions_setDefaultKeepAliveInactivityTime(options, 249); }, illegal,
         "KeepAliveInactivityTime must be >= 250"},
        {[&] { return zrkapi_SessionOptions_setDefaultKeepAliveResponseTimeout(options, 0); }, illegal,
         "KeepAliveResponseTimeout must be > 0"},
        {[&] { return zrkapi_SessionOptions_setServiceCheckTimeout(options, 0); }, illegal,
         "ServiceCheckTimeout must be > 0"},
        {[&] { return zrkapi_SessionOptions_setServiceDownloadTimeout(options, 0); }, illegal,
         "ServiceDownloadTimeout must be > 0"},
        {[&] { return zrkapi_SessionOptions_setFlushPublishedEventsTimeout(options, -1); }, illegal,
         "FlushPublishedEventsTimeout must be >= 0"},
        {[&] { return zrkapi_SessionOptions_setSlowConsumerWarningHiWaterMark(options, 0); }, illegal,
         "hiWaterMark should be greater than 0."},
        {[&] { return zrkapi_SessionOptions_setSlowConsumerWarningHiWaterMark(options, nan); }, illegal,
         "hiWaterMark should be greater than 0."},
        {[&] { return zrkapi_SessionOptions_setSlowConsumerWarningHiWaterMark(options, 1.1f); }, illegal,
         "hiWaterMark cannot be greater than 1."},
        {[&] { return zrkapi_SessionOptions_setSlowConsumerWarningLoWaterMark(options, nan); }, illegal,
         "loWaterMark cannot be less than 0."},
        {[&] { return zrkapi_SessionOptions_setSlowConsumerWarningLoWaterMark(options, 1); }, illegal,
         "loWaterMark should be less than 1."},
        {[&] { return zrkapi_SessionOptions_setDefaultServices(options, nullptr); }, illegal, "Null DefaultServices"},
        {[&] { return zrkapi_SessionOptions_setDefaultSubscriptionService(options, nullptr); }, illegal,
         "Null DefaultSubscriptionService"},
        {[&] { return zrkapi_SessionOptions_setServerAddress(options, nullptr, 1, 2); }, outOfRange,
         "Server index out of range"},
        {[&] { return zrkapi_SessionOptions_setServerAddress(options, nullptr, 1, 1); }, illegal, "Null ServerHost"},
        {[&] { return zrkapi_SessionOptions_setServerHost(options, ""); }, illegal, "Empty ServerHost"},
        {[&] { return zrkapi_SessionOptions_removeServerAddress(options, 0); }, outOfRange,
         "Server index out of range"},
        {[&] { return zrkapi_SessionOptions_getServerAddress(options, nullptr, nullptr, 9); }, illegal,
         "Null ServerHostPtr"},
        {[&] { return zrkapi_SessionOptions_setServerPort(nullptr, 1); }, illegal, "Null SessionOptions"},
        {[&] { return zrkapi_SessionOptions_setTlsOptions(options, nullptr), illegal; }, illegal, "Null TlsOptions"},
    };
    const std::string before = print();
    for (const auto& row : cases) {
        EXPECT_EQ(row.call(), row.code) << row.text;
        EXPECT_STREQ(zrkapi_getLastErrorDescription(row.code), row.text);
    }
    EXPECT_EQ(print(), before);
}

TEST_F(SessionOptions, tellTheirDefaultsAndThenWhatWasSet) {
    const struct {
        std::function<int(zrkapi_SessionOptions*)> get;
        std::function<void(zrkapi_SessionOptions*, int)> set;
        int byDefault, chosen;
    } cases[] = {
        {zrkapi_SessionOptions_keepAliveEnabled, zrkapi_SessionOptions_setKeepAliveEnabled, 1, 0},
        {zrkapi_SessionOptions_allowMultipleCorrelatorsPerMsg, zrkapi_SessionOptions_setAllowMultipleCorrelatorsPerMsg,
         0, 1},
        {zrkapi_SessionOptions_recordSubscriptionDataReceiveTimes,
         zrkapi_SessionOptions_setRecordSubscriptionDataReceiveTimes, 0, 1},
        {zrkapi_SessionOptions_maxPendingRequests, zrkapi_SessionOptions_setMaxPendingRequests, 1024, 7},
        {zrkapi_SessionOptions_maxEventQueueSize, zrkapi_SessionOptions_setMaxEventQueueSize, 10000, 8},
        {zrkapi_SessionOptions_serviceCheckTimeout, zrkapi_SessionOptions_setServiceCheckTimeout, 60000, 9},
        {zrkapi_SessionOptions_serviceDownloadTimeout, zrkapi_SessionOptions_setServiceDownloadTimeout, 120000, 10},
        {zrkapi_SessionOptions_defaultKeepAliveResponseTimeout,
         zrkapi_SessionOptions_setDefaultKeepAliveResponseTimeout, 5000, 11},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(row.get(options), row.byDefault);
        row.set(options, row.chosen);
        EXPECT_EQ(row.get(options), row.chosen);
    }
    EXPECT_EQ(zrkapi_SessionOptions_setDefaultServices(options, "//my/own"), 0);
    EXPECT_STREQ(zrkapi_SessionOptions_defaultServices(options), "//my/own");
}

TEST_F(SessionOptions, acceptTheLimits) {
    EXPECT_EQ(zrkapi_SessionOptions_setConnectTimeout(options, 1), 0);
    EXPECT_EQ(zrkapi_SessionOptions_setConnectTimeout(options, 120000), 0);
    EXPECT_EQ(zrkapi_SessionOptions_setDefaultKeepAliveInactivityTime(options, 250), 0);
    EXPECT_EQ(zrkapi_SessionOptions_setFlushPublishedEventsTimeout(options, 0), 0);
    EXPECT_EQ(zrkapi_SessionOptions_setSlowConsumerWarningHiWaterMark(options, 1), 0);
    EXPECT_EQ(zrkapi_SessionOptions_setSlowConsumerWarningLoWaterMark(options, 0), 0);
    EXPECT_EQ(zrkapi_SessionOptions_connectTimeout(options), 120000);
    EXPECT_EQ(zrkapi_SessionOptions_defaultKeepAliveInactivityTime(options), 250);
    EXPECT_EQ(zrkapi_SessionOptions_flushPublishedEventsTimeout(options), 0);
    EXPECT_EQ(zrkapi_SessionOptions_slowConsumerWarningHiWaterMark(options), 1);
    EXPECT_EQ(zrkapi_SessionOptions_slowConsumerWarningLoWaterMark(options), 0);
}

TEST_F(SessionOptions, keepAListOfServersThatIsNeverEmpty) {
    EXPECT_EQ(zrkapi_SessionOptions_setServerHost(options, "first"), 0);
    EXPECT_EQ(zrkapi_SessionOptions_setServerPort(options, 1), 0);
    for (size_t index = 1; index < 5; ++index) {  // the text comes from the list that grows
        const char* host = nullptr;
        unsigned short port = 0;
        ASSERT_EQ(zrkapi_SessionOptions_getServerAddress(options, &host, &port, index - 1), 0);
        ASSERT_EQ(zrkapi_SessionOptions_setServerAddress(options, host, port + 1, index), 0);
    }
    EXPECT_EQ(zrkapi_SessionOptions_removeServerAddress(options, 1), 0);
    EXPECT_EQ(zrkapi_SessionOptions_removeServerAddress(options, 4), outOfRange);
    EXPECT_EQ(addresses(), "first:1 first:3 first:4 first:5 ");
    EXPECT_EQ(zrkapi_SessionOptions_numServerAddresses(options), 4);
    EXPECT_STREQ(zrkapi_SessionOptions_serverHost(options), "first");
    EXPECT_EQ(zrkapi_SessionOptions_serverPort(options), 1);
}

TEST_F(SessionOptions, normalizeTheTopicPrefix) {
    const std::pair<const char*, const char*> cases[] = {
        {nullptr, "/"}, {"", "/"}, {"/", "/"}, {"ticker", "/ticker/"}, {"/isin", "/isin/"}, {"/a/b/", "/a/b/"}};
    for (const auto& [given, expected] : cases) {
        zrkapi_SessionOptions_setDefaultTopicPrefix(options, given);
        EXPECT_STREQ(zrkapi_SessionOptions_defaultTopicPrefix(options), expected);
    }
}

TEST_F(SessionOptions, takeOnlyANameOfTwoPartsAsSubscriptionService) {
    EXPECT_EQ(zrkapi_SessionOptions_setDefaultSubscriptionService(options, "//my-own/data_1.0"), 0);
    for (const char* text : {"//zrk", "zrk/mktdata", "//zrk/mkt data", "//zrk/mktdata\n", "//zrk/mktdata/", ""}) {
        EXPECT_EQ(zrkapi_SessionOptions_setDefaultSubscriptionService(options, text), illegal) << text;
        EXPECT_STREQ(zrkapi_getLastErrorDescription(illegal), "Ill formed SubscriptionService");
    }
    EXPECT_STREQ(zrkapi_SessionOptions_defaultSubscriptionService(options), "//my-own/data_1.0");
}

TEST_F(SessionOptions, changeSomeValuesOnTheWay) {
    zrkapi_SessionOptions_setNumStartAttempts(options, -5);
    EXPECT_EQ(zrkapi_SessionOptions_numStartAttempts(options), 1);
    zrkapi_SessionOptions_setNumStartAttempts(options, 0);
    EXPECT_EQ(zrkapi_SessionOptions_numStartAttempts(options), 0);

    zrkapi_SessionOptions_setClientMode(options, 17);
    EXPECT_EQ(zrkapi_SessionOptions_clientMode(options), 1);
    EXPECT_TRUE(options->compat33x);
    zrkapi_SessionOptions_setClientMode(options, 1);
    EXPECT_FALSE(options->compat33x);

    zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, 7);
    EXPECT_EQ(zrkapi_SessionOptions_autoRestartOnDisconnection(options), 1);
    zrkapi_SessionOptions_setAuthenticationOptions(options, "AuthenticationType=OS_LOGON");
    EXPECT_STREQ(zrkapi_SessionOptions_authenticationOptions(options), "AuthenticationType=OS_LOGON");
    zrkapi_SessionOptions_setAuthenticationOptions(options, nullptr);
    EXPECT_STREQ(zrkapi_SessionOptions_authenticationOptions(options), "");
}

TEST_F(SessionOptions, areCopiedWhole) {
    const std::unique_ptr<zrkapi_TlsOptions, Destroy> tls{
        zrkapi_TlsOptions_createFromFiles("client", "secret", "trust")};
    zrkapi_SessionOptions_setTlsOptions(options, tls.get());
    options->reconnectionInterval = 7;
    const std::unique_ptr<zrkapi_SessionOptions, Destroy> copy{zrkapi_SessionOptions_duplicate(options)};
    const std::string before = print();
    zrkapi_SessionOptions_copy(options, options);
    EXPECT_EQ(print(), before);
    EXPECT_THAT(before, HasSubstr(" reconnectionInterval = 7 "));
    EXPECT_THAT(before, EndsWith(" tlsOptionsImpl = [ tlsHandshakeTimeoutMs = 10000 crlFetchTimeoutMs = 20000"
                                 " clientCredentialsFilename = \"client\" trustedCertificatesFilename = \"trust\""
                                 " clientCredentialsRawData = 0 trustedCertificatesRawData = 0 ] ]"));

    zrkapi_SessionOptions_copy(options, std::make_unique<zrkapi_SessionOptions>().get());
    EXPECT_FALSE(options->tlsOptions);
    zrkapi_SessionOptions_copy(options, copy.get());
    EXPECT_EQ(print(), before);
    EXPECT_EQ(zrkapi_SessionOptions_duplicate(nullptr), nullptr);
}
