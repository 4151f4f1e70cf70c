#include <gmock/gmock.h>

#include "apimsg_payloadutil.h"
#include "apimsg_topicstring.h"
#include "apimsg_vocabulary.h"
#include "apimsgu_messageoptionutil.h"
#include "qenat_print.h"
#include "qenbb_blobutil.h"
#include "qutl_testobserver.h"
#include "zrkapi_testinbound.h"

using namespace Tarnwell;
using namespace std::string_literals;
using apimsg::MessageProlog;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

constexpr int XML = apimsg::Encoding::e_XML, BER = apimsg::Encoding::e_BER;

template <class Message>
std::string encoded(const Message& message, int encoding = BER) {
    std::stringbuf buffer;
    EXPECT_EQ(apimsg::PayloadUtil::encodePayload(&buffer, encoding, message), 0);
    return buffer.str();
}

// A `Query` with this selection, which holds a size of 5.
std::string query(char selection) { return "\x30\x07\xa0\x05"s + char(0xa0 + selection) + "\x03\x80\x01\x05"; }

struct Logged : qutl::LoggerManagerTest {
    Logged() { manager.categories().setDefaultThresholdLevels({0, qutl::Severity::INFO, 0, 0}); }
};

struct Inbound : Logged, TestInbound {
    bool receive(MessageProlog header, const std::string& payload = "", int encoding = BER) {
        header.setEncoding(encoding);
        return inbound.process(header, qenbb::BlobUtil::copyOf(payload), A);
    }
};

}  // namespace

TEST_F(Inbound, takesSubscriptionsInBothEncodings) {
    for (const int encoding : {BER, XML}) {
        MessageProlog header(1208, 7);
        header.setContextId(77);
        const apimsg::SubscriptionRequest request{{}, false, false, {"//test/ticks/a"}, {{}}, {}};
        receive(header, encoded(request, encoding), encoding);
        EXPECT_EQ(proxy->last().header.contextId(), 77u);
        receive({1216, 7}, encoded(apimsg::ResubscriptionRequest{false, {{"//test/ticks/a", -2}}, {}}, encoding),
                encoding);
        receive({1210, 7}, encoded(apimsg::DesubscriptionRequest{{-2}}, encoding), encoding);
        EXPECT_THAT(take(),
                    testing::IsSupersetOf({"A 1209 //test/ticks/a -2 0", "A 1217 //test/ticks/a -2 0", "A 1211 -2 0"}));
    }
}

TEST_F(Inbound, findsTheOperationByTheSelectionAndCancelsInThreeWays) {
    for (const auto& [type, code] : {std::pair(1226, 0), {1055, 2}, {1055, 3}}) {
        receive({1214, 8}, query(type == 1226 ? 0 : 1));
        receive({1055, 5});
        EXPECT_THAT(take(), ElementsAre((type == 1226 ? "search" : "count") + " 5"s));
        receive({type, code});
        EXPECT_THAT(take(), ElementsAre(StartsWith("RequestFailure")));
    }
    receive({1214, 9}, "\x30\x03\x80\x01\x05");
    EXPECT_THAT(take(), ElementsAre("Level 5"));
}

TEST_F(Inbound, logsAndDropsWhatItCannotReadOrPlace) {
    const struct {
        int type, code;
        std::string payload;
        const char* line;
    } cases[] = {
        {1208, 7, "?", "ERROR provider Subscription request decoding failed { ResultCode=-1 }"},
        {1216, 7, "?", "ERROR provider Resubscription request decoding failed { ResultCode=-1 }"},
        {1210, 7, "?", "ERROR provider Unsubscription request decoding failed { ResultCode=-1 }"},
        {1206, 6, "?", "ERROR provider ResolveRequest decoding failed { ResultCode=-1 }"},
        {1214, 8, "?", "ERROR provider BER decoding of service request failed, loggedMessages: "},
        {1214, 8, "", "ERROR provider Service request for publisher decoding failed { ResultCode="},
        {1214, 99, "", "INFO provider Publisher received unknown service request with serviceCode=99"},
        {1214, 7, "",
         "ERROR provider Failed to find operations for request with serviceCode=7 in service //test/ticks"},
        {1214, 8, "\x30\x05\xa0\x03\x82\x01\x05",
         "WARN provider Failed to find operation for request for publisher: Query = {\n    other = 5"},
        {1254, 0, "", "ERROR provider Unsupported message type { PrologMessageType=1254 }"},
        {1270, 0, "", "ERROR provider Unsupported message type { PrologMessageType=1270 }"},
    };
    for (const auto& [type, code, payload, line] : cases) {
        EXPECT_TRUE(receive({type, code}, payload));
        EXPECT_THAT(observer->takeLines(), Contains(StartsWith(line)));
    }
    EXPECT_TRUE(receive({1206, 6}, encoded(apimsg::ResolveRequest())));
    EXPECT_TRUE(receive({984, 0}));
    EXPECT_FALSE(receive({1213, 0}));
    EXPECT_THAT(take(), IsEmpty());
}

TEST_F(Inbound, tellsWhoAsksForPermissionByTheBestOption) {
    using ApiIdent = apimsg::MessageOptionApiIdentWireFormat;
    ApiIdent ident;
    ident.set(ApiIdent::e_UUID, 3);
    ident.set(ApiIdent::e_APPLICATION_ID, 4);
    apimsg::IdentificationOption desktop, server;
    desktop.productSpecific.make<apimsg::ProductSpecific::desktopIdentity>().uuid = 2;
    server.productSpecific.make<apimsg::ProductSpecific::serverIdentity>();

    using Option = std::pair<int, std::string>;
    const apimsg::IdentityRecord ann{.fields = {.userNumber = 1, .seatType = 0, .userName = "ann"}};
    const Option user{13, ann.store().value()}, older{1045, std::string(ident.bytes())};
    const struct {
        std::vector<Option> options;
        const char* who;
    } cases[] = {
        {{older, {21, encoded(desktop)}, user}, " 1 0 ann"},
        {{older, {21, encoded(desktop)}, {13, "U"}}, " 2"},
        {{older, {21, encoded(server)}}, " 3 4"},
        {{older}, " 3 4"},
        {{{1045, older.second.substr(0, 48)}, {21, "\x30"}}, ""},
    };
    for (const auto& [options, who] : cases) {
        MessageProlog header(1206, RESOLUTION_CODE);
        for (const auto& [type, data] : options) ASSERT_TRUE(header.addOption(type, data));
        receive(header, encoded(apimsg::ResolveRequest{{"//test/ticks/a"}, {}, {}}));
        EXPECT_THAT(take(), ElementsAre("PermissionRequest //test/ticks/a"s + who));
    }
    EXPECT_THAT(observer->takeLines(),
                Contains("WARN provider Cant extract uuid, applicationId and seatType from ResolveRequest").Times(1));
}

namespace {

template <class Request>
std::string decoded(const std::string& payload) {
    std::stringbuf buffer(payload);
    Request request;
    if (apimsg::PayloadUtil::decodePayload(&request, payload.starts_with('<') ? XML : BER, &buffer) != 0)
        return "refused";
    return (std::ostringstream() << qenat::printed(request)).str();
}

}  // namespace

TEST_F(Inbound, readsRequestsAsPeersMayWriteThem) {
    const auto subscription = decoded<apimsg::SubscriptionRequest>, resolve = decoded<apimsg::ResolveRequest>,
               unsubscription = decoded<apimsg::DesubscriptionRequest>;
    const std::pair<std::string, const char*> cases[] = {
        {subscription(""), "refused"},
        {subscription("\x30\x06\x82\x01\xff\x89\x01\x01 and more"), "resolveRequired = true"},
        {subscription("\x30\x04\x82\x02\xff\xff"), "refused"},
        {subscription("\x30\x0a\xa3\x03\x0c\x01g\xa3\x03\x0c\x01h"), "topicStringList = [ \"g\" \"h\" ]"},
        {subscription("\x30\x05\xa3\x03\x04\x01g"), "refused"},
        {resolve("\x30\x03\x82\x01\x03"), "refused"},
        {resolve("\x30\x00"s), "reason = NULL"},
        {subscription("<any resolveRequired='true'><unknown><a/></unknown></any>"), "resolveRequired = true"},
        {subscription("<any topicStringList='a'/>"), "refused"},
        {subscription("<any>text</any>"), "refused"},
        {resolve("<any><reason>5</reason></any>"), "refused"},
        {unsubscription("<a><subscriptionHandle>-7</subscriptionHandle><subscriptionHandle/></a>"), "[ -7 0 ]"},
    };
    for (const auto& [outcome, expected] : cases) EXPECT_THAT(outcome, HasSubstr(expected));
}
