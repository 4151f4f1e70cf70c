#include "network_metadata.h"

#include <gmock/gmock.h>

#include "network_referencedata.h"
#include "network_testclient.h"

namespace Tarnwell::network {
namespace {

struct Services : testing::Test {
    std::string ask(int code, const char* hex) {
        client.send(MessageType::REQUEST, code, fromHex(hex));
        return client.next().payload.bytes;
    }

    Server server;
    TestClient client{server};
};

TEST_F(Services, areResolvedAndDownloadedInChunks) {
    constexpr const char* RESOLVE = "3080 A080 A180 80026162 810175 0000 0000 0000";
    const std::string object = "800D 61622E646566696E6974696F6E", version = "8103 312E30";  // ab.definition, 1.0
    EXPECT_EQ(ask(90, RESOLVE),
              fromHex("3080 A080 A280 80020194 810F") + "No such service" + fromHex("0000 0000 0000"));

    server.subject<Metadata>().defineBytes("AB", "1.0", "\xCA\xFE\x01");
    server.subject<Metadata>().setChunkSize(2);
    EXPECT_EQ(ask(90, RESOLVE),
              fromHex("3080 A080 A180 A080 3080" + object + version + "820100 0000 0000 0000 0000 0000"));

    client.send(MessageType::REQUEST, 90, fromHex("3080 A080 A080" + object + "8203312E30 830100 0000 0000 0000"));
    const std::string head = "3080 A080 A080" + object + version + "A380 800101 810100 820102";
    const Packet first = client.next(), last = client.next();
    EXPECT_EQ(first.payload.bytes, fromHex(head + "830100 8402CAFE 0000 0000 0000 0000"));
    EXPECT_EQ(first.header.flags(), 1);
    EXPECT_EQ(last.payload.bytes, fromHex(head + "830101 840101 0000 0000 0000 0000"));
    EXPECT_EQ(last.header.flags(), 0);
}

TEST_F(Services, answerTheirRequests) {
    EXPECT_EQ(ask(ReferenceData::ECHO_CODE, "3080 80026869 0000"), fromHex("3080 80026869 0000"));
    EXPECT_EQ(ask(ReferenceData::SEARCH_CODE, "3080 A080 A180 800142 0000 0000 0000"),
              fromHex("3080 A080 A080 A080 0C0442524348 0000 0000 0000 0000"));
    EXPECT_EQ(ask(ReferenceData::PROFILE_CODE, "3080 800158 0000").substr(0, 15),
              fromHex("000D 0000 2007") + "Company" + fromHex("3080"));

    client.send(MessageType::REQUEST, ReferenceData::PRICES_CODE, {"junk"});
    EXPECT_EQ(client.next().messageType(), MessageType::ERRORCOMM);
}

TEST_F(Services, andUsersAreToldToPeople) {
    EXPECT_THAT(server.obey("services"), testing::HasSubstr("//zrk/mktdata 600\n    Prices as they change."));
    EXPECT_THAT(server.obey("services"), testing::HasSubstr(", Echo 501"));
    for (const char* command : {"entitle eve 100", "revoke eve", "revoke"}) {
        EXPECT_EQ(server.obey(command), "There is no such user, only ann bob desk\n");
    }
    EXPECT_EQ(server.obey("revoke ann"), "");
}

}  // namespace
}  // namespace Tarnwell::network
