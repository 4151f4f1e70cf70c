// Answers a registration of all parts, on two connections, with any packets. It must end exactly once, and be
// held only after a success.
#include <cstdlib>
#include <future>

#include "qenbb_pooledblobbufferfactory.h"
#include "zrkapi_serviceregistrarimpl.h"
#include "zrkapi_testmetadata.h"
#include "zrkapi_testplatformproxy.h"

using namespace Tarnwell;

namespace {

void require(bool isTrue) {
    if (!isTrue) std::abort();
}

SessionContext makeLastingContext() {
    SessionContext context;
    context.adminServiceHolder = std::make_shared<AdminServiceHolder>();
    context.blobBufferFactory = std::make_shared<qenbb::PooledBlobBufferFactory>(64);
    context.correlationRegistry = std::make_shared<CorrelationRegistry>();
    context.statusPublisher = [](const auto&) { return PublishResult::QUEUED; };
    context.internalDispatcher = make<EventDispatcherImpl>(1);
    require(context.internalDispatcher->start() == 0);
    return context;
}

// The oldest request that is open gets the packet, if there is one.
void answer(TestPlatformProxy& proxy, uint8_t kind, std::string_view payload) {
    size_t number = 0;
    while (number < proxy.numSent() && !proxy.sent(number).callback) ++number;
    if (number == proxy.numSent()) return;
    const bool isOfWrongType = kind & 4;
    apimsg::MessageProlog header(proxy.sent(number).header.messageType() + (isOfWrongType ? 3 : 1), 0);
    header.setEncoding(kind & 3);
    proxy.answer(number, RequestResult::Type((kind >> 3) % 7), header, qenbb::BlobUtil::copyOf(payload));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const auto* const lasting = new SessionContext(makeLastingContext());
    const auto provider = std::make_shared<TestRequestProvider>();
    const auto proxy = std::make_shared<TestPlatformProxy>();
    SessionContext context = *lasting;
    context.requestProvider = provider;
    context.platformProxy = proxy;
    context.timerScheduler = std::make_shared<qenmt::TimerEventScheduler>();
    const auto manager = std::make_shared<ServiceManagerImpl>(context, ServiceManagerImpl::Settings{{1, 1}});
    const auto registrar = std::make_shared<ServiceRegistrarImpl>(context, manager, nullptr, qors::TimeInterval(3, 0));
    for (const int platformId : {0, 1}) registrar->connectionActive(proxy->connect(platformId));

    std::vector<int> ends;
    registrar->registerService("//a/b", nullptr, {}, {"group", 1, ZRKAPI_REGISTRATIONPARTS_DEFAULT, {}},
                               [&](const DetailedResult& result, const auto&) { ends.push_back(result.code); });
    const auto hasStarted = std::make_shared<std::promise<void>>();
    require(context.internalDispatcher->enqueueOnDispatchQueue([hasStarted] { hasStarted->set_value(); }) == 0);
    hasStarted->get_future().wait();
    auto definition = TestMetadata::definition("//a/b", 10, {20, 21});
    definition.service[0].subscriberResolutionServiceId = 11;
    TestMetadata::serve(*provider, definition);

    TestMetadata::forEachPacket(data, size, [&](uint8_t kind, const auto& payload) { answer(*proxy, kind, payload); });
    manager->stop();
    require(ends.size() == 1 && (ends[0] == 0) == bool(manager->findService("//a/b")));
    require(registrar->deregisterService("//a/b", nullptr) == (ends[0] == 0 ? 0 : 1));
    return 0;
}
