// The messages of the permission service, the token service and the back end, as their peers write and read them.
#include <gmock/gmock.h>

#include <sstream>

#include "apimsg_authorization.h"
#include "apimsg_payloadutil.h"
#include "apips_permsvc.h"
#include "apitkns_messages.h"

using namespace Tarnwell;
using apimsg::PayloadUtil;

namespace {

enum { XML = 1, BER };

std::string bytes(const std::string& hexadecimal) {
    std::string result;
    std::istringstream digits(hexadecimal);
    for (int byte; digits >> std::hex >> byte;) result += static_cast<char>(byte);
    return result;
}

template <class Message>
std::string encoded(const Message& message, int encoding = BER) {
    std::stringbuf payload;
    EXPECT_EQ(PayloadUtil::encodePayload(&payload, encoding, message), 0);
    return payload.str();
}

template <class Message>
Message decoded(const std::string& text, int encoding = BER) {
    Message message;
    std::stringbuf payload(text);
    EXPECT_EQ(PayloadUtil::decodePayload(&message, encoding, &payload), 0);
    return message;
}

template <class Choice, int selection>
Choice choose(typename Choice::template Selection<selection> value) {
    Choice choice;
    choice.template make<selection>(std::move(value));
    return choice;
}

TEST(AuthorizationMessages, areWrittenAsTheirServicesReadThem) {
    using apips_permsvc::Request, apips_permsvc::UserInfoRequest;
    const auto permissions = [](std::optional<int> updateTime) {
        return choose<Request, Request::permissionRequest>({{}, "ab", "c", updateTime, {}});
    };
    const auto clone = choose<apitkns::Request, apitkns::Request::cloneTokenRequest>({"t", 2});
    const std::pair<std::string, const char*> cases[] = {
        {encoded(permissions({})), "30 80 A0 80 A0 80 81 02 61 62 82 01 63 0 0 0 0 0 0"},
        {encoded(permissions(128)), "30 80 A0 80 A0 80 81 02 61 62 82 01 63 83 02 00 80 0 0 0 0 0 0"},
        {encoded(permissions(-1)), "30 80 A0 80 A0 80 81 02 61 62 82 01 63 83 01 FF 0 0 0 0 0 0"},
        {encoded(choose<Request, Request::userInfoRequest>(choose<UserInfoRequest, UserInfoRequest::guid>(5))),
         "30 80 A0 80 A7 80 A0 80 81 01 05 0 0 0 0 0 0 0 0"},
        {encoded(choose<Request, Request::eidDetailsRequest>({})), "30 80 A0 80 A2 80 A0 80 0 0 0 0 0 0 0 0"},
        {encoded(choose<Request, Request::eidDetailsRequest>({{1, -1}})),
         "30 80 A0 80 A2 80 A0 80 02 01 01 02 01 FF 0 0 0 0 0 0 0 0"},
        {encoded(Request()), "30 80 A0 80 0 0 0 0"},
        {encoded(clone), "30 80 A0 80 A2 80 80 01 74 81 01 02 0 0 0 0 0 0"},
    };
    for (const auto& [written, expected] : cases) EXPECT_EQ(written, bytes(expected)) << expected;

    const std::string start =
        R"(<?xml version="1.0" encoding="UTF-8" ?><Request xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">)";
    EXPECT_EQ(encoded(permissions({}), XML),
              start + "<PermissionRequest><UserName>ab</UserName><AppName>c</AppName></PermissionRequest></Request>");
    EXPECT_EQ(
        encoded(clone, XML),
        start + "<CloneTokenRequest><original>t</original><numCopies>2</numCopies></CloneTokenRequest></Request>");
}

TEST(AuthorizationMessages, areReadAsTheirServicesWriteThem) {
    using apips_permsvc::Response;
    const auto error =
        decoded<Response>(bytes("30 80 A0 80 A2 80 80 01 05 81 01 78 0 0 0 0 0 0")).get<Response::errorInfo>();
    EXPECT_EQ(std::pair(error.code, error.message), std::pair(5, std::string("x")));

    const auto update =
        decoded<apimsg::AuthorizationUpdate>(bytes("30 80 80 01 07 A1 80 A0 80 A0 80 80 01 02 0 0 0 0 0 0 0 0"));
    EXPECT_EQ(update.eventId, 7);
    EXPECT_EQ(update.data.get<apimsg::AuthorizationUpdateInfo::revoked>().reason, 2);

    const auto response = decoded<Response>(
        "<Any><PermissionResponse><Permissions><ConsumeEids>3</ConsumeEids><Unknown/><ConsumeEids>1</ConsumeEids>"
        "</Permissions></PermissionResponse></Any>",
        XML);
    EXPECT_THAT(response.get<Response::permissionResponse>().permissions.at(0).consumeEids, testing::ElementsAre(3, 1));
}

}  // namespace
