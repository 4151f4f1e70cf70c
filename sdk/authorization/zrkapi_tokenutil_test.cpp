#include "zrkapi_tokenutil.h"

#include <gmock/gmock.h>
#include <pwd.h>
#include <unistd.h>

#include "qavso_hostresolver.h"
#include "zrkapi_systemutil.h"

using namespace Tarnwell;
using namespace std::string_literals;
using apitkns::GenerateTokenRequest;
using qavso::HostResolver;

namespace {

struct TokenRequest : testing::Test {
    ~TokenRequest() override { HostResolver::setResolveByNameCallback(resolver); }

    static int resolve(std::vector<qavso::IPv4Address>* addresses, const char*, int, int*) {
        *addresses = {{"127.0.0.1", 0}, {"127.0.1.1", 0}, {"10.9.9.9", 0}};
        return 0;
    }
    const HostResolver::ResolveByNameCallback resolver = HostResolver::setResolveByNameCallback(resolve);
};

std::string whoIsNamed(const GenerateTokenRequest& request) {
    using apitkns::UserInfo;
    std::string text;
    if (request.userInfo && request.userInfo->selectionId() == UserInfo::logonInfo) {
        const apitkns::LogonInfo& logon = request.userInfo->get<UserInfo::logonInfo>();
        text = "logon " + logon.userName + '@' + logon.domainName.value();
    } else if (request.userInfo) {
        text = "user " + request.userInfo->get<UserInfo::userSpecified>().userName + '@' +
               request.userSpecifiedAddress.value();
    }
    return request.appInfo ? text + " in " + request.appInfo->get<apitkns::AppInfo::appNameAndKey>().appName : text;
}

TEST_F(TokenRequest, namesWhomTheOptionsSayOrTellsWhatIsWrongWithThem) {
    const passwd* const user = getpwuid(getuid());
    if (!user) GTEST_SKIP() << "This process's user has no name";
    const std::string logon = "logon "s + user->pw_name + '@',
                      both = "AuthenticationMode=USER_AND_APPLICATION;ApplicationName=a;",
                      manual = both + "AuthenticationType=MANUAL", invalid = "Invalid authorization option",
                      needsUser =
                          "AuthenticationMode=MANUAL requires providing user and ip address when generating the token";
    const struct {
        std::string options;
        std::optional<ManualUser> manualUser;
        int code;
        std::string text;  // one that ends with '.' is followed by the options
    } cases[] = {
        {";;AuthenticationMode;", {}, 0, logon},
        {" authenticationmode =\tuser_and_application ;ApplicationName= My=App ", {}, 0, logon + " in My=App"},
        {both + "AuthenticationMode=APPLICATION_ONLY;AuthenticationType=DIRECTORY_SERVICE", {}, 0, " in a"},
        {both + "ApplicationAuthenticationType=DIGITAL_SIGNATURE", {}, 0, logon},
        {manual, {{"bob", "10.1.2.3"}}, 0, "user bob@10.1.2.3 in a"},
        {"", {}, 0x20002, "Empty authOptions string.\n"},
        {"Mode=USER_ONLY", {}, 0x20002, invalid + '.'},
        {"AuthenticationMode=", {}, 0x20002, invalid + ": invalid AuthenticationMode."},
        {"AuthenticationType=x", {}, 0x20002, invalid + ": invalid AuthenticationType."},
        {"ApplicationAuthenticationType=", {}, 0x20002, invalid + ": invalid ApplicationAuthenticationType."},
        {"AuthenticationType=DIRECTORY_SERVICE",
         {},
         0x20002,
         invalid + ": DirSvcPropertyName is required for DIRECTORY_SERVICE authentication."},
        {"AuthenticationMode=APPLICATION_ONLY",
         {},
         0x20002,
         invalid + ": ApplicationName is required for APPLICATION authentication."},
        {"AuthenticationType=DIRECTORY_SERVICE;DirSvcPropertyName=mail",
         {},
         0x80013,
         "getDirectoryServiceProperty for mail failed with rcode 67108865 errorCode 0\n"},
        {"AuthenticationType=MANUAL",
         {{"bob", "10.1.2.3"}},
         0x20002,
         "AuthenticationType=MANUAL can only be used with AuthenticationMode=USER_AND_APPLICATION"},
        {manual, {}, 0x20002, needsUser},
        {manual, {{"", "10.1.2.3"}}, 0x20002, needsUser},
        {manual, {{"bob", "127.0.0.1"}}, 0x20002, "Invalid IP address: 127.0.0.1"},
        {manual, {{"bob", "0.0.0.0"}}, 0x20002, "Invalid IP address: 0.0.0.0"},
        {manual, {{"bob", "host"}}, 0x20002, "Invalid IP address: host"},
        {manual, {{"bob", "10.1.2.3 junk"}}, 0x20002, "Invalid IP address: 10.1.2.3 junk"},
        {manual, {{"bob", "10.1.2 \t"}}, 0, "user bob@10.1.2 \t in a"},
    };
    for (const auto& [options, manualUser, code, text] : cases) {
        GenerateTokenRequest request;
        std::string error;
        EXPECT_EQ(TokenUtil::createTokenRequest(&request, &error, options, "", manualUser), code) << options;
        EXPECT_EQ(code ? error : whoIsNamed(request),
                  text.ends_with('.') ? text + " Authorization option: " + options + '\n' : text);
    }
    GenerateTokenRequest request;
    std::string error;
    EXPECT_EQ(TokenUtil::createTokenRequest(&request, &error, both, "", {{"bob", "10.1.2.3"}}), 0x20002);
    EXPECT_EQ(error, "User and manual IP address can only be provided for MANUAL authentication.");
}

TEST_F(TokenRequest, hasTheHintThenTheResolversAddressesThenTheInterfacesEachOnce) {
    std::vector<std::string> interfaces;
    ASSERT_TRUE(SystemUtil::getLocalIpAddresses(&interfaces));
    EXPECT_THAT(interfaces, testing::Not(testing::Contains("127.0.0.1")));
    for (auto [hint, expected] :
         {std::pair("10.9.9.9", std::vector{"10.9.9.9"s, "127.0.1.1"s}), {"127.0.0.1", {"127.0.1.1", "10.9.9.9"}}}) {
        GenerateTokenRequest request;
        std::string error;
        ASSERT_EQ(TokenUtil::createTokenRequest(&request, &error,
                                                "AuthenticationMode=APPLICATION_ONLY;ApplicationName=a", hint, {}),
                  0);
        EXPECT_EQ(request.ipAddress, expected.front());
        std::vector<std::string> addresses;
        for (const auto& [address, type] : request.addressInfo) {
            addresses.push_back(address);
            EXPECT_EQ(type.value(), 1);
        }
        expected.insert(expected.end(), interfaces.begin(), interfaces.end());
        EXPECT_EQ(addresses, expected);
    }
}

}  // namespace
