/*
 * Checks control messages on their way through both encodings, together with the log lines this
 * leaves. Some tests encode and decode again, others compare with bytes or documents written out
 * by hand, which also catches mistakes that encoder and decoder share. The fixture records the
 * log; takeLines empties it, so each call sees only what was logged since the one before.
 */
#include "apimsg_payloadutil.h"

#include <gmock/gmock.h>

#include <sstream>

#include "apimsg_apikeyoptionutil.h"
#include "apimsg_serviceregistration.h"
#include "apimsg_stream.h"
#include "apimsg_subscription.h"
#include "apimsg_topicstring.h"
#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "qenbb_blobstreambuf.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qutber_testutil.h"
#include "qutl_testobserver.h"

namespace Tarnwell::apimsg {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

class Payload : public qutl::LoggerManagerTest {
protected:
    Payload() { manager.categories().setAllThresholdLevels({0, qutl::Severity::TRACE, 0, 0}); }

    qenbb::PooledBlobBufferFactory factory{16};
};

TEST_F(Payload, isEncodedAsItsHeaderSaysAndGivesItItsLength) {
    for (const int encoding : {Encoding::e_XML, Encoding::e_BER}) {
        MessageProlog prolog(MessageType::CLOSE, 0);
        prolog.setEncoding(encoding);
        qenbb::Blob payload(&factory);
        ASSERT_EQ(0, PayloadUtil::encodeMessage(&payload, &prolog, Close{{17, 18}}));
        EXPECT_EQ(payload.length(), prolog.payloadNumBytes());

        qenbb::InBlobStreamBuf stream(&payload);
        // It starts with another handle, which must be replaced rather than added to.
        Close decoded{{1}};
        EXPECT_EQ(0, PayloadUtil::decodePayload(&decoded, encoding, &stream));
        EXPECT_THAT(decoded.streamHandleList, ElementsAre(17, 18));
        EXPECT_THAT(observer->takeLines(),
                    ElementsAre("TRACE MessageUtil::encodePayload Encoded Close: [ streamHandleList = [ 17 18 ] ]",
                                "TRACE MessageUtil::decodePayload Decoded Close: [ streamHandleList = [ 17 18 ] ]"));
    }
}

// The simulated network has the same tables as the library, so only bytes can tell a member that is out of place.
TEST_F(Payload, ofProvidersHasTheBytesThatServersKnow) {
    const auto expectBytes = [](const auto& message, std::string expected) {
        std::stringbuf stream;
        EXPECT_EQ(0, PayloadUtil::encodePayload(&stream, Encoding::e_BER, message));
        std::string actual = qutber::toHex(stream.str());
        std::erase(actual, ' ');
        std::erase(expected, ' ');
        EXPECT_EQ(expected, actual);
    };
    // 30 80 opens a sequence of open length and 0000 closes it; 80 02 is member 0 with two bytes,
    // 04D2, which is 1234.
    expectBytes(RegisterResolveServiceRequest{1234}, "3080 800204D2 0000");
    expectBytes(RegisterRequestServiceRequest{{{5}, {300}}}, "3080 A080 3080 800105 0000 3080 8002012C 0000 0000 0000");
    expectBytes(DeregisterService{}, "3080 A080 0000 0000");
    // An empty string is written with length 0 (8200) and a zero as one byte (830100); neither is
    // left out.
    expectBytes(RegisterSubscriptionServiceRequest{"ab", 7, "", 0, {{{{{1, 2}, 3}}, {}}}},
                "3080 80026162 810107 8200 830100 "
                "A480 A080 3080 A080 800101 810102 0000 810103 0000 0000 A180 0000 0000 0000");
    // The list element is a string with its own tag, 0C. The last member has no value and leaves
    // no bytes, unlike the empty list before it, A180 0000.
    expectBytes(ResolveRequest{{"a"}, {}, {}}, "3080 A080 0C0161 0000 A180 0000 0000");

    ObjectIdResolveResponse response;
    // The member without a value leaves a gap in the tags, from 80 to 82, as numbers go by place
    // and not by presence.
    response.make<ObjectIdResolveResponse::objectIdResolveResult>({{"t", std::nullopt, "u", 5}});
    expectBytes(response, "3080 A080 A180 3080 800174 820175 830105 0000 0000 0000 0000");
}

// What subscribers may send to a provider, and what it refuses.
TEST_F(Payload, ofSubscribersIsReadInBothEncodings) {
    // The request is a copy, so no payload sees what an earlier one left. A payload that starts
    // with '<' is XML, any other is BER in hex.
    const auto read = [](auto request, const std::string& payload) {
        const bool isXml = payload.starts_with('<');
        std::stringbuf stream(isXml ? payload : qutber::fromHex(payload));
        const int rc = PayloadUtil::decodePayload(&request, isXml ? Encoding::e_XML : Encoding::e_BER, &stream);
        return rc == 0 ? testing::PrintToString(qenat::printed(request)) : "refused";
    };
    const auto expect = [&](const auto& request, const std::string& expected, std::vector<std::string> payloads) {
        for (const std::string& payload : payloads) {
            EXPECT_THAT(read(request, payload), testing::HasSubstr(expected)) << payload;
        }
    };
    // Members that the type doesn't have, tag 89 or 0C or an unknown element, are skipped. In XML
    // the name of the root doesn't count, and a simple member may be an attribute.
    expect(SubscriptionRequest(), "resolveRequired = true",
           {"3003 8201FF", "3006 8201FF 890100", "3003 8201FF 0C0161", "<any resolveRequired='true'/>",
            "<r><resolveRequired>1</resolveRequired><unknown><a/></unknown></r>"});
    expect(SubscriptionRequest(), R"(topicStringList = [ "a" "b" ])",
           {"300A A3030C0161 A3030C0162",
            "<r><topicStringList>a</topicStringList><topicStringList>b</topicStringList></r>"});
    expect(SubscriptionRequest(), R"([ ipAddress = "a" mask = NULL udpPortStart = 5)",
           {"300A A508 3006 800161 820105"});
    // Refused are no input at all, a boolean of two bytes, a list element tagged 04 instead of 0C,
    // stray text, and a list given as an attribute.
    expect(SubscriptionRequest(), "refused",
           {"", "3004 82020101", "3005 A303040161", "<r>text</r>", "<r topicStringList='a'/>"});

    expect(ResolveRequest(), "reason = 2", {"3003 820102", "<r><reason>2</reason></r>"});
    expect(ResolveRequest(), "topicStringList = [ ] originalUniqueTopicStringList = [ ] reason = NULL", {"3002 A000"});
    // 3 and 5 are well-formed numbers, but not values that a reason can have.
    expect(ResolveRequest(), "refused", {"3003 820103", "<r><reason>5</reason></r>"});

    // F9 is -7 in one byte, and the empty element reads as 0.
    expect(DesubscriptionRequest(), "[ 5 -7 0 ]",
           {"300B A009 020105 0201F9 020100",
            "<r><subscriptionHandle>5</subscriptionHandle>"
            "<subscriptionHandle>-7</subscriptionHandle><subscriptionHandle/></r>"});
    expect(DesubscriptionRequest(), "refused", {"<r><subscriptionHandle>5 7</subscriptionHandle></r>"});
}

TEST_F(Payload, thatFailsIsLoggedAndChangesNothing) {
    // A new header names no encoding that is supported, so this fails before a codec is chosen.
    MessageProlog prolog;
    qenbb::Blob payload(&factory);
    EXPECT_EQ(-1, PayloadUtil::encodeMessage(&payload, &prolog, Close{{17}}));
    EXPECT_EQ(MessageProlog(), prolog);

    // Refuses to be written to, which makes the encoder fail; being empty, it makes the XML
    // decoder fail below.
    std::stringbuf readOnly(std::ios::in);
    EXPECT_EQ(-1, PayloadUtil::encodePayload(&readOnly, Encoding::e_BER, Route()));
    Close close{{17}};
    EXPECT_EQ(-1, PayloadUtil::decodePayload(&close, 99, &readOnly));
    EXPECT_EQ(-1, PayloadUtil::decodePayload(&close, Encoding::e_XML, &readOnly));
    EXPECT_THAT(close.streamHandleList, ElementsAre(17));

    EXPECT_THAT(
        observer->takeLines(),
        ElementsAre(
            "ERROR MessageUtil::encodePayload Unsupported encoding",
            StartsWith("ERROR MessageUtil::encodePayload Failed to encode Route: [ id = 0 uts =  ], retcode: "),
            "ERROR MessageUtil::decodePayload Unsupported encoding: 99",
            StartsWith("ERROR MessageUtil::decodePayload Failed to decode into Close, retCode: 1, loggedMessages: ")));
}

TEST_F(Payload, ofAKeyLeavesOnlyItsLengthInTheLog) {
    MessageProlog prolog;
    std::string key = "a secret";
    ASSERT_EQ(0, ApiKeyOptionUtil::attachApiKeyOption(&prolog, key));
    ASSERT_EQ(0, ApiKeyOptionUtil::getApiKeyFromProlog(&key, prolog));
    // The key has 8 characters, and that number is what stands for it in each line.
    EXPECT_THAT(observer->takeLines(),
                ElementsAre("TRACE ApiKeyOptionUtil.getApiKeyFromProlog Appending ApiKey: 8",
                            "TRACE MessageUtil::encodePayload Encoded ApiKeyOption: [ key = 8 ]",
                            "TRACE MessageUtil::decodePayload Decoded ApiKeyOption: [ key = 8 ]"));
}

}  // namespace
}  // namespace Tarnwell::apimsg
