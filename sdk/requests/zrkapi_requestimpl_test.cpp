#include "zrkapi_requestimpl.h"

#include "zrkapi_testservice.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;

TEST(Request, isMadeOnlyForAnOperationOfItsKind) {
    const Ref<ServiceImpl> service = makeTestService(QUOTES_DEFINITION);
    zrkapi_Request* request = nullptr;
    EXPECT_TRUE(failsWith(zrkapi_Service_createRequest(service.get(), &request, "x"), 0x6000D,
                          "Operation 'x' was not found on service '//test/quotes.'"));
    EXPECT_TRUE(failsWith(zrkapi_Service_createAuthorizationRequest(service.get(), &request, "x"), 0x6000D,
                          "Authorization operation 'x' was not found on service '//test/quotes.'"));
    EXPECT_TRUE(failsWith(zrkapi_Service_createRequest(service.get(), &request, "AuthorizationRequest"), 0x20002,
                          "Attempt to create non-authorization request for authorization operation "
                          "'AuthorizationRequest' on service '//test/quotes'."));
    EXPECT_TRUE(failsWith(zrkapi_Service_createAuthorizationRequest(service.get(), &request, "Plain"), 0x20002,
                          "Attempt to create authorization request for non-authorization operation 'Plain' on service "
                          "'//test/quotes'."));
    EXPECT_EQ(request, nullptr);
    ASSERT_EQ(zrkapi_Service_createAuthorizationRequest(service.get(), &request, nullptr), 0);
    zrkapi_Request_destroy(request);
    zrkapi_Request_destroy(nullptr);
}

TEST(Request, isFilledAtItsSelectionAndKeepsItsServiceAndRoute) {
    zrkapi_Request* request = nullptr;
    ASSERT_EQ(zrkapi_Service_createRequest(makeTestService(QUOTES_DEFINITION).get(), &request, "Selected"), 0);
    EXPECT_EQ(zrkapi_Element_setElementInt32(zrkapi_Request_elements(request), "number", nullptr, 7), 0);
    const zrkapi_CorrelationId route = integerId(3);
    zrkapi_Request_setPreferredRoute(request, &route);

    const RequestImpl& impl = *static_cast<RequestImpl*>(request);
    EXPECT_EQ(oneLine(impl.root()), "Asks = { ask = { number = 7 } }");
    EXPECT_EQ(CorrelationKey(impl.preferredRoute), CorrelationKey(route));
    zrkapi_Request_destroy(request);
}
