#include "messagetypes.h"

#include <sstream>

#include "qenat_print.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "qutxml_decoder.h"
#include "qutxml_encoder.h"

using namespace Tarnwell;

namespace {

template <class Types>
struct ForGoogletest;
template <class... Types>
struct ForGoogletest<std::tuple<Types...>> {
    using type = testing::Types<Types...>;
};

template <class T>
struct MessageType : testing::Test {
    template <class Check>
    static void forValues(Check&& check) {
        check(T{});
        forFilledValues(check);
    }

    template <class Check>
    static void forFilledValues(Check&& check) {
        Filler filler;
        for (int count = 0; count < 4 || !filler.hasMadeAll(); ++count) {
            T value{};
            filler.fill(qenat::typeOf<T>, &value);
            check(value);
        }
    }
};

TYPED_TEST_SUITE(MessageType, ForGoogletest<MessageTypes>::type);

TYPED_TEST(MessageType, SurvivesBer) {
    this->forValues([](const TypeParam& value) {
        for (const bool hasBinaryDates : {false, true}) {
            std::stringbuf buffer;
            qutber::BerEncoder encoder({.encodeDateAndTimeTypesAsBinary = hasBinaryDates});
            ASSERT_EQ(encoder.encode(&buffer, value), 0) << encoder.loggedMessages();

            qutber::BerDecoder decoder({.skipUnknownElements = false});
            TypeParam result;
            ASSERT_EQ(decoder.decode(&buffer, &result), 0) << decoder.loggedMessages();
            ASSERT_EQ(buffer.in_avail(), 0);
            ASSERT_TRUE(areEqual(qenat::typeOf<TypeParam>, &value, &result)) << qenat::printed(value) << '\n'
                                                                             << qenat::printed(result);
        }
    });
}

// Default values may have choices without a selection, which XML has no form for.
TYPED_TEST(MessageType, SurvivesXml) {
    this->forFilledValues([](const TypeParam& value) {
        for (const auto style : {qutxml::EncodingStyle::COMPACT, qutxml::EncodingStyle::PRETTY}) {
            std::stringbuf buffer;
            qutxml::Encoder encoder({.encodingStyle = style});
            ASSERT_EQ(encoder.encode(&buffer, value), 0) << encoder.loggedMessages();

            qutxml::Decoder decoder({.skipUnknownElements = false});
            TypeParam result;
            ASSERT_EQ(decoder.decode(&buffer, &result), 0) << decoder.loggedMessages();
            ASSERT_EQ(decoder.loggedMessages(), "");
            ASSERT_TRUE(areEqual(qenat::typeOf<TypeParam>, &value, &result)) << qenat::printed(value) << '\n'
                                                                             << buffer.str();
        }
    });
}

template <class T>
std::string print(const T& value) {
    return (std::ostringstream() << qenat::printed(value)).str();
}

template <class T>
std::string decodeAndPrint(const std::string& octets) {
    std::stringbuf buffer(octets);
    T value;
    return qutber::BerDecoder().decode(&buffer, &value) == 0 ? print(value) : "refused";
}

TEST(MessageTypes, TravelInTheseOctets) {
    std::stringbuf buffer;
    apimsg::ServiceIdentificationOption option{128, 300};
    ASSERT_EQ(qutber::BerEncoder().encode(&buffer, option), 0);
    EXPECT_EQ(buffer.str(), std::string("\x30\x80\x80\x02\0\x80\x81\x02\x01\x2C\0\0", 12));

    const auto identification = [](const std::string& member) {
        const std::string text = decodeAndPrint<apimsg::IdentificationOption>(
            std::string("\x30") + static_cast<char>(member.size()) + member + std::string(3, '\0'));
        return text == "refused" ? text : text.substr(0, text.find(" taskName"));
    };
    const std::string noNumbers = "firmNumber = 0 customerNumber = 0 meteringUserType = 0 productType = -1 ";
    EXPECT_EQ(identification({"\x80\x05\0\x80\0\0\x01", 7}),
              "[ peerAddr = 2147483649 peerPort = 0 " + noNumbers + "productSpecific = [SELECTION UNDEFINED\n ]");
    EXPECT_EQ(identification("\xA6\x08\xA0\x06\xA2\x04\x80\x02h1"),
              "[ peerAddr = 0 peerPort = 0 " + noNumbers +
                  "productSpecific = [ fanoutNodeIdentity = [ hostName = \"h1\" ] ]");
    EXPECT_EQ(identification("\x8A\x01\x01"), "refused");
}

TEST(MessageTypes, PrintTheirOwnPeculiarities) {
    apimsg::Open open;
    open.disableSubscriptionData.emplace();
    EXPECT_EQ(print(open), "[ id = 0 uts =  resumeFromList = [ ] disableSubscriptionData =  ]");
    EXPECT_EQ(print(apimsg::ApiKeyOption{"secret"}), "[ key = 6 ]");
    EXPECT_EQ(print(apitkns::CloneTokenRequest{"secret", 2}), "[ original = *** numCopies = 2 ]");
    EXPECT_EQ(print(apims::DownloadRequest{"a", {}, "2", true}),
              "[ ObjectName = a BaseVersion = NULL TargetVersion = 2 AcceptPatches = 1 ]");
    apisvsch::Constant constant{"k", {}, "", {}};
    constant.value.make<apisvsch::ConstantValue::charValue>('A');
    EXPECT_EQ(print(constant), "[ name = \"k\" status = NULL description = \"\" value = [ charValue = 65 ] ]");
}

}  // namespace
