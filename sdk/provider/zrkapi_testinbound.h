// What stands behind a provider's inbound packets, for tests and fuzz targets: the real managers, with "//test/ticks"
// registered and its topic "a" created.
#pragma once

#include "zrkapi_inboundmessages.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_testprovider.h"
#include "zrkapi_testpublisher.h"

namespace Tarnwell {

struct TestInbound : TestProvider {
    static constexpr int RESOLUTION_CODE = 6;

    TestInbound() {
        static const Ref<ServiceImpl> service = [] {
            Ref<ServiceImpl> ticks = makeTestService("//test/ticks");
            ticks->subscriberResolutionServiceId = RESOLUTION_CODE;
            ticks->publisherSupportsRecap = true;
            return ticks;
        }();
        LoggingUtil::initCategoryHolder(&category, "provider");
        registrar->add(service);
        create("//test/ticks/a");
        take();
    }

    qutl::ObjectCategory category;
    const InboundMessages inbound{*registrar, subscribers.get(), responses.get(), category};
};

}  // namespace Tarnwell
