#include "zrkapi_deferredrequestmanager.h"

#include <gmock/gmock.h>

#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"
#include "zrkapi_testserviceregistrar.h"

namespace Tarnwell {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr ConnectionContext FIRST(0, 1), SECOND(1, 2);

struct LoggedTest : qutl::LoggerManagerTest {
    LoggedTest() { qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::INFO, 0, 0); }
};

struct DeferredRequests : LoggedTest {
    DeferredRequests() { registrar->partlyRegistered["//a/b"] = {FIRST, SECOND}; }

    void defer(char mark, const std::string& name, const ConnectionContext& connection) {
        manager.deferRequest([this, mark] { ran += mark; }, name, connection);
    }
    std::string registerOn(const ConnectionContext& connection, const DetailedResult& result = {}) {
        manager.serviceRegistered(result, make<ServiceImpl>(Name("//a/b")), connection);
        return std::exchange(ran, "");
    }

    ServiceRegistry services;
    const std::shared_ptr<TestServiceRegistrar> registrar = std::make_shared<TestServiceRegistrar>(&services);
    DeferredRequestManager manager{registrar, 1};
    std::string ran;
};

TEST_F(DeferredRequests, RunAtOnceWhereNoRegistrationIsHalfDone) {
    defer('1', "//a/other", FIRST);
    defer('2', "//a/b", ConnectionContext(0, 3));
    EXPECT_EQ(ran, "12");
}

TEST_F(DeferredRequests, RunOnceAndInOrderWhenTheirConnectionHasTheWholeService) {
    defer('1', "//A/B", FIRST);
    defer('2', "//a/b", SECOND);
    manager.deferRequest([&] { defer('3', "//a/other", FIRST); }, "//a/b", FIRST);
    manager.serviceRegistered({}, nullptr, FIRST);
    EXPECT_THAT(observer->takeLines(), ElementsAre(HasSubstr("without any service. Will not be able to find")));
    EXPECT_EQ(ran, "");
    EXPECT_EQ(registerOn(FIRST), "13");
    EXPECT_EQ(registerOn(FIRST), "");
    EXPECT_EQ(registerOn(SECOND), "2");
}

TEST_F(DeferredRequests, AreDroppedWithAFailureTheirConnectionOrTheirService) {
    const auto runAfter = [&](const std::function<void()>& drop) {
        defer('1', "//a/b", FIRST);
        defer('2', "//a/b", SECOND);
        drop();
        const std::string onFirst = registerOn(FIRST);
        return onFirst + registerOn(SECOND);
    };
    EXPECT_EQ(runAfter([&] { EXPECT_EQ(registerOn(FIRST, {1, "No", "Test", "UNCLASSIFIED"}), ""); }), "2");
    EXPECT_EQ(runAfter([&] { manager.connectionDown(SECOND); }), "1");
    EXPECT_EQ(runAfter([&] { manager.discardRequests("//A/b"); }), "");
}

}  // namespace
}  // namespace Tarnwell
