#include "messagetypes.h"

#include <sstream>

#include "qenat_print.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"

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
    // The default value, then filled ones: enough of them that each selection has its turn.
    template <class Check>
    static void forValues(Check&& check) {
        T value{};
        check(value);
        for (int seed = 0; seed < 12; ++seed) {
            int counter = seed;
            value = {};
            fill(qenat::typeOf<T>, &value, &counter);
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

}  // namespace
