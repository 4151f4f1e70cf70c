// The call for the servers of a leased line, against servers that treat it in all kinds of ways.
#include <gtest/gtest.h>

#include "a_ossl_testconnection.h"
#include "network_configuration.h"
#include "zrkapi_wyvutilimpl.h"

using namespace Tarnwell;
using namespace Tarnwell::network;

namespace {

const a_cfgrelaymsg::Response PLAYLIST =
    ConfigurationService::responseWith({{"", "worse", 2, 9}, {"", "better", 1, 3}});

constexpr int LATE = 3;  // to connect takes longer than the session has patience, as it can on a busy machine

Settings withTls() {
    Settings settings;
    settings.tls = a_ossl::testConfig("server");
    return settings;
}

// Its code, the last error if that is 6, and the servers of the options afterwards.
std::string call(std::vector<ServerAddress> callers, int port, qors::TimeInterval timeout = {60, 0}, size_t place = 0) {
    const a_ossl::TestCertificates& certificates = a_ossl::TestCertificates::shared();
    TlsOptionsImpl tls;
    tls.clientCredentialsFilename = certificates.path("client.p12");
    tls.clientCredentialsPassword = a_ossl::TestCertificates::PASSWORD;
    tls.trustedCertificatesFilename = certificates.path("trusted.p7");

    WyvUtilImpl::Source source{std::vector<ServerAddress>(6, {"127.0.0.2", static_cast<unsigned short>(port)}), "task",
                               timeout};
    if (place < source.servers.size()) source.servers[place].host = "127.0.0.1";
    SessionParametersImpl options;
    options.serverAddresses = std::move(callers);
    int rc = 0;
    do {
        rc = WyvUtilImpl::getOptionsForLeasedLines(&options, tls, source);
    } while (rc == LATE);
    EXPECT_EQ(options.tlsOptions.has_value(), rc == 0);

    std::string outcome = std::to_string(rc) + (rc == 6 ? std::string(" ") + zrkapi_getLastErrorDescription(rc) : "");
    for (const ServerAddress& server : options.serverAddresses) outcome += ' ' + server.toString();
    return outcome;
}

}  // namespace

TEST(LeasedLine, needsOneOfTheSixServers) {
    Server server(withTls());
    const std::string named = "0 127.0.0.1:" + std::to_string(server.port());
    for (const size_t place : {0, 3, 5}) EXPECT_EQ(call({{"old", 1}}, server.port(), {60, 0}, place), named);
    EXPECT_EQ(call({{"old", 1}}, server.port(), {60, 0}, 6), "9 old:1");
}

TEST(LeasedLine, writesTheOptionsOnlyAfterAGoodAnswer) {
    const auto answer = [](Payload payload) -> Handler {
        return [=](const Packet& packet) { packet.answer(MessageType::RESPONSE, payload); };
    };
    const Handler inTwoParts = [](const Packet& packet) {
        for (const auto finality : {Packet::PARTIAL, Packet::FINAL})
            packet.answer(MessageType::RESPONSE, PLAYLIST, finality);
    };
    Server server(withTls());
    const std::string old = " a:7 b:8 c:9";
    const std::pair<Handler, std::string> cases[] = {
        {answer(PLAYLIST), "0 better:1 worse:2 c:9"},
        {answer({PLAYLIST, Encoding::e_XML}), "0 better:1 worse:2 c:9"},
        {answer(std::string("junk")), "6 Failed to decode config response" + old},
        {inTwoParts, "6 Unexpected response type: 1" + old},
        {[&](const Packet&) { server.drop(); }, "6 Unexpected response type: 3" + old},
    };
    for (const auto& [handler, outcome] : cases) {
        server.serve(ConfigurationService::REQUESTS, handler, 1);
        EXPECT_EQ(call({{"a", 7}, {"b", 8}, {"c", 9}}, server.port()), outcome);
    }
    server.serve(ConfigurationService::REQUESTS, answer(PLAYLIST), 1);
    EXPECT_EQ(call({{"a", 7}}, server.port()), "0 better:1 worse:2");
}

TEST(LeasedLine, asksOnceMoreWhenNobodyAnswers) {
    Server server(withTls());
    server.serve(ConfigurationService::REQUESTS, ignore, 2);
    EXPECT_EQ(call({{"old", 1}}, server.port(), std::chrono::milliseconds(20)),
              "6 Internal request timed out as many times as the maximum number of attempts (2). old:1");
    EXPECT_EQ(server.await(ConfigurationService::REQUESTS, 2).size(), 2u);

    std::string outcome;
    for (int seconds = 1; !outcome.starts_with("0 ") && seconds < 100; seconds *= 3) {
        server.forgetPackets();
        server.serve(ConfigurationService::REQUESTS, ignore, 1);
        outcome = call({{"old", 1}}, server.port(), {seconds, 0});
    }
    EXPECT_EQ(outcome, "0 127.0.0.1:" + std::to_string(server.port()));
    EXPECT_EQ(server.received(ConfigurationService::REQUESTS).size(), 2u);
}
