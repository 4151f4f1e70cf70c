#include "zrkapi_cfgrelayadapter.h"

#include <gmock/gmock.h>

#include "apimsg_payloadutil.h"
#include "apimsg_vocabulary.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qutber_testutil.h"
#include "zrkapi_errorutil.h"

using namespace Tarnwell;
using apimsg::Encoding;
using qutber::fromHex;
using qutber::toHex;
using Status = CfgrelayAdapter::CallbackStatus;

namespace {

std::string hostsOf(const std::vector<ServerAddress>& servers) {
    std::string text;
    for (const ServerAddress& server : servers) text += server.toString() + ' ';
    return text;
}

std::string withFiles(std::initializer_list<std::string> bodies) {
    std::string files;
    for (const std::string& body : bodies) files += "<files><body><![CDATA[" + body + "]]></body></files>";
    return "<Response><PlatformConfig>" + files + "</PlatformConfig></Response>";
}

std::string playlist(const std::string& host) {
    return "<c><Playlist><Host><Hostname>" + host + "</Hostname><Port> 8194 </Port></Host></Playlist></c>";
}

}  // namespace

TEST(CfgrelayAdapter, asksForThePlatformsConfiguration) {
    qenbb::PooledBlobBufferFactory buffers(1000);
    for (const auto& [task, lengths] :
         {std::pair<std::string, std::string>("wyvrivloclient", "68 00 08 01"), {"wyvplatformclient", "6C 00 08 41"}}) {
        apimsg::MessageProlog header;
        qenbb::Blob payload(&buffers);
        ASSERT_EQ(CfgrelayAdapter::makeDownloadRequest(&header, &payload, task), 0);
        const std::string bytes = qenbb::BlobUtil::bytesOf(payload);
        EXPECT_EQ(bytes, fromHex("30 80 A0 80 A4 80 80") + char(task.size()) + task + fromHex("81 1A") +
                             "swtype = 8\nprofile = areaa" + fromHex("82 08") + "3.13.1.1" +
                             fromHex("83 00 84 00 85 00 00 00 00 00 00 00"));
        EXPECT_EQ(toHex(header.bytes()),
                  toHex(fromHex("01 06 03 B6 00 00 00 " + lengths +
                                " 05 00 00 00 7E 02 00 00 00 00 00 00 00 00 0E 00 02 00 00 00 00")));
    }
}

TEST(CfgrelayAdapter, hasRequestsThatItNeverSends) {
    using a_cfgrelaymsg::Request;
    const auto encoded = [](const Request& request, int encoding) {
        std::stringbuf bytes;
        EXPECT_EQ(apimsg::PayloadUtil::encodePayload(&bytes, encoding, request), 0);
        return bytes.str();
    };
    Request afns, reserved, desktop;
    afns.make<Request::getAFNS>({0});
    reserved.make<Request::reserved1>();
    desktop.make<Request::getDesktopConfig>({"", "", "", 0, 0, {{"h", 40000}}, true, false});
    const std::pair<Request, std::string> cases[] = {{{}, ""},
                                                     {afns, "A0 80 80 01 00 00 00"},
                                                     {reserved, "A1 80 00 00"},
                                                     {desktop,
                                                      "A5 80 80 00 81 00 82 00 83 01 00 84 01 00 A5 80 30 80 80 01 68 "
                                                      "81 03 00 9C 40 00 00 00 00 86 01 01 87 01 00 00 00"}};
    for (const auto& [request, selection] : cases) {
        EXPECT_EQ(toHex(encoded(request, Encoding::e_BER)),
                  toHex(fromHex("30 80 A0 80 " + selection + " 00 00 00 00")));
    }
    EXPECT_THAT(encoded(afns, Encoding::e_XML),
                testing::EndsWith("><GetAFNS><nodeSiteId>0</nodeSiteId></GetAFNS></Request>"));
}

TEST(CfgrelayAdapter, readsServersOrSaysWhyNot) {
    using enum RequestResult::Type;
    constexpr int BER = Encoding::e_BER, XML = Encoding::e_XML;
    const std::string refusal = "Error response to config request: [ errorCode = 7 errorMsg = \"no\" ]";
    const std::string noFile = "Failed to get configuration file.";
    const struct {
        RequestResult::Type result;
        int encoding;
        std::string payload;
        int status;
        std::string text;  // the servers, or the last error
    } cases[] = {
        {FINAL_RESPONSE, XML, withFiles({playlist("a"), playlist("b")}), 0, "a:8194 "},
        {TIMEOUT, XML, withFiles({playlist("a")}), -1, ""},
        {PARTIAL_RESPONSE, XML, withFiles({playlist("a")}), 6, "Unexpected response type: 1"},
        {IO_ERROR, 0, "", 6, "Unexpected response type: 3"},
        {FINAL_RESPONSE, 3, withFiles({playlist("a")}), 6, "Failed to decode config response"},
        {FINAL_RESPONSE, BER, fromHex("30 80 00 00"), 6, "Failed to decode config response"},
        {FINAL_RESPONSE, XML, "<r><Error/><PlatformConfig/></r>", 6, "Failed to decode config response"},
        {FINAL_RESPONSE, BER, fromHex("30 80 A0 80 A5 80 80 01 07 81 02 6E 6F 00 00 00 00 00 00"), 6, refusal},
        {FINAL_RESPONSE, BER, fromHex("30 0B A0 09 A5 07 80 01 07 81 02 6E 6F"), 6, refusal},
        {FINAL_RESPONSE, XML, "<r><Error errorCode='7'/><Error><errorMsg>no</errorMsg></Error></r>", 6, refusal},
        {FINAL_RESPONSE, BER, fromHex("30 80 A0 80 00 00 00 00"), 6, noFile},
        {FINAL_RESPONSE, XML, "<r><DesktopConfig/></r>", 6, noFile},
        {FINAL_RESPONSE, XML, withFiles({}), 6, noFile},
        {FINAL_RESPONSE, XML, withFiles({"<c><Playlist><Host><Port>65536</Port></Host></Playlist></c>"}), 6,
         "Failed to decode the playlist response contents."},
        {FINAL_RESPONSE, XML, withFiles({playlist("")}), 6,
         "Failed to get WYV options. Error: No usable WYV options found"},
    };
    for (const auto& c : cases) {
        apimsg::MessageProlog header;
        header.setEncoding(c.encoding);
        std::vector<ServerAddress> servers;
        const Status status =
            CfgrelayAdapter::cfgrelayResponseCb(&servers, c.result, header, qenbb::BlobUtil::copyOf(c.payload));
        EXPECT_EQ(int(status), c.status) << c.payload;
        EXPECT_EQ(hostsOf(servers) + (c.status == 6 ? zrkapi_getLastErrorDescription(6) : ""), c.text) << c.payload;
    }
}

TEST(CfgrelayAdapter, takesTheBestHostsOfEachGroup) {
    const std::vector<a_cfgrelaymsg::Host> hosts{
        {"", "a", 1, 5}, {"", "b", 2, 1}, {"x", "", 9, 0}, {"", "c", 3, 5}, {"", "d", 0, 1}};
    const std::pair<std::vector<int>, const char*> cases[] = {// the limits of the groups
                                                              {{-1}, "b:2 d:0 a:1 c:3 "},
                                                              {{9}, "b:2 d:0 a:1 c:3 "},
                                                              {{0}, ""},
                                                              {{3, 0, 1}, "b:2 d:0 a:1 b:2 "}};
    for (const auto& [limits, expected] : cases) {
        a_cfgrelaymsg::Configuration configuration;
        for (const int limit : limits) configuration.playlist.push_back({hosts, limit});
        std::vector<ServerAddress> servers;
        CfgrelayAdapter::collectServerAddresses(&servers, configuration);
        EXPECT_EQ(hostsOf(servers), expected);
    }
}
