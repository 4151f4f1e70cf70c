#include "apimsg_connecthandshakemessage.h"

#include <gtest/gtest.h>

#include <sstream>

namespace Tarnwell::apimsg {
namespace {

std::string stored(const ConnectHandshakeMessage& message) {
    std::string buffer(100, '\0');
    buffer.resize(message.store(buffer.data(), static_cast<int>(buffer.size())));
    return buffer;
}

TEST(ConnectHandshakeMessage, loadsWhatItStored) {
    const ConnectHandshakeMessage message{1234, ConnectHandshakeMessage::e_ASK, 5, 6, "abc"};
    const std::string bytes = stored(message);
    EXPECT_EQ(std::string("\0\0\0\0\0\0\4\xd2\0\0\0\1\0\0\0\0\0\0\0\5\0\0\0\6\0\0\0\3"
                          "abc",
                          31),
              bytes);
    ConnectHandshakeMessage loaded;
    EXPECT_EQ(0, loaded.load(bytes.data(), 31));
    EXPECT_EQ(message, loaded);
    char buffer[30];
    EXPECT_EQ(0, message.store(buffer, sizeof buffer));

    EXPECT_EQ(24, stored({1, 2, 3, 4, ""}).size());
    EXPECT_EQ(0, loaded.load(bytes.data(), 24));
    EXPECT_EQ("", loaded.features);
    EXPECT_EQ(0, loaded.load(nullptr, 0));
    EXPECT_EQ(ConnectHandshakeMessage(), loaded);

    std::ostringstream text;
    message.print(text);
    EXPECT_EQ(
        "ConnectHandshakeMessage = [ ProductType = 6 SerialNumber = 5 Pid = 1234 KavmuxSignal = 1 Features = abc ]",
        text.str());
}

TEST(ConnectHandshakeMessage, refusesWhatIsCutOff) {
    std::string bytes = stored({1, 2, 3, 4, "abc"});
    ConnectHandshakeMessage message{9, 9, 9, 9, "before"};
    const ConnectHandshakeMessage before = message;
    EXPECT_EQ(-1, message.load(bytes.data(), 23));
    EXPECT_EQ(-2, message.load(bytes.data(), 27));
    EXPECT_EQ(-3, message.load(bytes.data(), 30));
    bytes[24] = '\xff';
    EXPECT_EQ(-3, message.load(bytes.data(), 31));
    EXPECT_EQ(before, message);
}

}  // namespace
}  // namespace Tarnwell::apimsg
