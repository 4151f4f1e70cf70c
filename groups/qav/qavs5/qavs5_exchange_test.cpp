/*
 * Plays the proxy with canned answers and checks the requests, the log text and the outcome of an
 * Exchange. talk() carries a dialogue as far as the given answers reach; the tests then look at a
 * finished exchange or break it off there. Byte strings carry the s suffix because many contain
 * zeros, at which a string made from a plain literal would end.
 */
#include "qavs5_exchange.h"

#include <gtest/gtest.h>

using namespace Tarnwell::qavs5;
using namespace std::string_literals;

namespace {

// Answers each request with the next answer, byte by byte. Returns the requests.
std::vector<std::string> talk(Exchange* exchange, const std::vector<std::string>& answers) {
    std::vector<std::string> requests;
    for (const std::string& answer : answers) {
        // One request per answer, though an answer may take the exchange through several steps, as
        // a reply with a name does.
        requests.push_back(exchange->takeRequest());
        for (const char byte : answer) {
            // An answer longer than the exchange wants fails here.
            EXPECT_GT(exchange->numWanted(), 0u);
            exchange->receive({&byte, 1});
        }
    }
    return requests;
}

const Credentials ALICE{"a", ""};

}  // namespace

TEST(Exchange, asksForAddressesAndNames) {
    const struct {
        const char* host;
        int port;
        // The last two bytes are the port, high byte first: 8080 is 0x1f90 and 1080 is 0x0438.
        std::string request;
        const char* logText;
    } cases[] = {
        {"10.1.2.3", 8080, "\5\1\0\1\x0a\1\2\3\x1f\x90"s, "IPv4 10.1.2.3:8080"},
        {"10.1", 8080, "\5\1\0\1\x0a\0\0\1\x1f\x90"s, "IPv4 10.0.0.1:8080"},
        {"example", 1080, "\5\1\0\3\7example\4\x38"s, "domainname example:1080"},
    };
    for (const auto& c : cases) {
        Exchange exchange({c.host, c.port});
        // The second answer is a granted reply with an IPv4 address, 4 + 4 + 2 bytes.
        const auto requests = talk(&exchange, {"\5\0"s, "\5\0\0\1\0\0\0\0\0\0"s});
        EXPECT_EQ(requests, (std::vector<std::string>{"\5\1\0"s, c.request}));
        EXPECT_EQ(exchange.logText(), "request connection to "s + c.logText);
        EXPECT_EQ(exchange.numWanted(), 0u);
        EXPECT_EQ(exchange.outcome().failure, Exchange::e_NONE);
    }
}

TEST(Exchange, tellsItsNameWhereTheProxyAsks) {
    Exchange exchange({"example", 1080}, ALICE);
    // The last answer runs through three steps: four bytes of reply, the name length 4, then
    // "host" with two bytes of port.
    const auto requests = talk(&exchange, {"\5\2"s, "\1\0"s, "\5\0\0\3\4host\0\0"s});
    EXPECT_EQ(requests, (std::vector<std::string>{"\5\2\0\2"s, "\1\1a\0"s, "\5\1\0\3\7example\4\x38"s}));
    EXPECT_EQ(exchange.numWanted(), 0u);
    EXPECT_EQ(exchange.outcome().description, "connect response: status: request granted");
}

TEST(Exchange, tellsWhatIsWrong) {
    const struct {
        Credentials credentials;
        std::vector<std::string> answers;
        // Plain numbers pin the values of the enumeration, and some, such as 12 and 15, have no
        // name there: they are 8 plus the proxy's reason minus 1.
        int failure;
        std::string description;
    } cases[] = {
        {{}, {"\5\2"s}, 5, "Got authentication request when we did not offer authentication as an option, closing"},
        {{}, {"\5\xff"s}, 5, "proxy server rejected all authentication methods"},
        {{}, {"\5\x80"s}, 5, "unknown response 128 from proxy server"},
        {ALICE, {"\5\2"s, "\1\2"s}, Exchange::e_AUTHENTICATION, "authentication rejected"},
        {{}, {"\5\0"s, "\4\0\0\1"s}, 7, "connect response: invalid SOCK version, expected 5, got \4"},
        {{}, {"\5\0"s, "\5\0\0\5"s}, 7, "connect response: received invalid address type: \5"},
        {{}, {"\5\0"s, "\5\1\0\1"s}, 8, "connect response: status: general failure"},
        {{}, {"\5\0"s, "\5\5\0\1"s}, 12, "connect response: status: connection refused"},
        {{}, {"\5\0"s, "\5\x08\0\1"s}, 15, "connect response: status: address type not supported"},
        {{}, {"\5\0"s, "\5\x09\0\1"s}, 16, "connect response: status: unknown = \x09"},
    };
    for (const auto& c : cases) {
        Exchange exchange({"example", 1080}, c.credentials);
        talk(&exchange, c.answers);
        EXPECT_EQ(exchange.numWanted(), 0u);
        EXPECT_EQ(exchange.outcome().failure, c.failure);
        EXPECT_EQ(exchange.outcome().description, c.description);
    }
}

TEST(Exchange, tellsWhereTheConnectionBroke) {
    const struct {
        Credentials credentials;
        std::vector<std::string> answers;
        int failure;
        // In the last case one of 18 bytes has come; the text names the whole length.
        const char* received;
        // Null once the reply has begun, as no request is left to be sent then.
        const char* sent;
    } cases[] = {
        {{}, {}, 4, "error reading method response, rc 0", "Unable to negotiate."},
        {ALICE, {"\5\2"s}, 17, "error reading authentication response", "error writing username/password"},
        {{}, {"\5\0"s}, 7, "connect response: error reading: 0", "error writing connection request"},
        {{}, {"\5\0"s, "\5\0\0\3"s}, 7, "connect response: error reading domainname length: 0", nullptr},
        {{}, {"\5\0"s, "\5\0\0\4\1"s}, 7, "connect response: error reading bound address, expected 18, got 0", nullptr},
    };
    for (const auto& c : cases) {
        // Two exchanges, since each kind of failure ends the one it is reported to.
        Exchange receiving({"example", 1080}, c.credentials), sending = receiving;
        talk(&receiving, c.answers);
        receiving.failToReceive(0);
        EXPECT_EQ(receiving.outcome().failure, c.failure);
        EXPECT_EQ(receiving.outcome().description, c.received);
        if (!c.sent) continue;
        talk(&sending, c.answers);
        sending.failToSend();
        EXPECT_EQ(sending.outcome().description, c.sent);
    }
}

TEST(Exchange, refusesWhatItsMessagesCannotHold) {
    const std::string longest(255, 'x'), tooLong(256, 'x');
    // 255 is the most that a length byte can tell; one more ends the exchange in the constructor,
    // before there is a request.
    EXPECT_EQ(Exchange({longest, 1}, {longest, longest}).takeRequest(), "\5\2\0\2"s);
    // Taken by value, as takeRequest() changes the exchange and the list holds const elements.
    for (Exchange exchange :
         {Exchange({tooLong, 1}), Exchange({"a", 1}, {tooLong, ""}), Exchange({"a", 1}, {"a", tooLong})}) {
        EXPECT_EQ(exchange.takeRequest(), "");
        EXPECT_EQ(exchange.numWanted(), 0u);
        EXPECT_EQ(exchange.outcome().failure, Exchange::e_CONNECT_REQUEST_WRITE);
    }
}
