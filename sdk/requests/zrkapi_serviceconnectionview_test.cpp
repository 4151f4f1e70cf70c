#include "zrkapi_serviceconnectionview.h"

#include <gmock/gmock.h>

#include "zrkapi_testsessioncontext.h"

using namespace Tarnwell;
using testing::ElementsAre;

namespace {

constexpr ConnectionContext A(0, 1), B(1, 2);

TEST(ServiceConnectionView, keepsTheLastConnectionOfEachCodeAndService) {
    ServiceConnectionView view;
    const auto service = make<ServiceImpl>(Name("//a/b"));
    EXPECT_EQ(view.getServiceConnection(*service), std::nullopt);
    for (const ConnectionContext& connection : {A, B}) view.setServiceConnection(connection, service);
    EXPECT_EQ(view.getDefaultConnection(), std::nullopt);
    for (const unsigned code : {~0u, 7u, 3u}) view.setServiceCodeConnection(A, code);
    view.setServiceCodeConnection(B, 7);

    EXPECT_EQ(view.getServiceCodeConnection(7), B);
    EXPECT_EQ(view.getServiceCodeConnection(8), std::nullopt);
    EXPECT_EQ(view.getServiceConnection(*service), B);
    EXPECT_THAT(view.serviceCodesOnConnection(A), ElementsAre(3, ~0u));
}

TEST(ServiceConnectionView, keepsNoService) {
    ServiceConnectionView view;
    const auto lasting = make<ServiceImpl>(Name("//a/b"));
    view.addService(A, lasting);
    for (int i = 0; i < 100; ++i) {
        auto service = make<ServiceImpl>(Name("//a/b"));
        const WeakRef<ServiceImpl> weak = service;
        view.addService(B, service);
        EXPECT_EQ(view.getServiceConnection(*service), B);
        service = nullptr;
        EXPECT_FALSE(weak.lock());
    }
    EXPECT_EQ(view.getServiceConnection(*lasting), A);
}

TEST(ServiceConnectionView, prefersTheConnectionThatHasTheMostCodesFirst) {
    ServiceConnectionView view;
    for (const auto& [places, expected] : {std::pair("ABBA", B), {"AABB", A}, {"ABBB", B}}) {
        for (unsigned code = 0; code < 4; ++code) view.setServiceCodeConnection(places[code] == 'A' ? A : B, code);
        EXPECT_EQ(view.getDefaultConnection(), expected) << places;
    }
}

}  // namespace
