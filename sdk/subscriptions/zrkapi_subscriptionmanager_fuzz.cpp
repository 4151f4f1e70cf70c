// Hands any bytes to a manager that holds subscriptions and a template, as the packet that the first byte names: lost
// streams, ticks, an update of streams, or the response to a recap request. Afterwards nothing is silent or left open.
#include <cstdio>

#include "qenbb_blobutil.h"
#include "zrkapi_testsubscriptions.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;

    // On the first server, the handles 1 to 4: the legacy subscription's, the template's, and two of one subscription.
    SubscriptionWorld world(SubscriptionWorld::ROUTED);
    world.subscribe({{world.idOf(1), "A", true}});
    world.createTemplate(2, "B");
    world.answerAll();
    world.subscribe(3, "C");
    world.answer({.routers = Lines{"a", "a"}});
    world.answerAll();
    world.sendRequest(2, 4);

    apimsg::MessageProlog header;
    header.setEncoding(apimsg::Encoding::e_BER);
    const qenbb::Blob payload = qenbb::BlobUtil::copyOf({reinterpret_cast<const char*>(data) + 1, size - 1});
    const ConnectionContext connection = *world.servers[0].connection;
    const int packet = data[0] % 4;
    if (packet == 0) world.manager->processSubscriptionLostMessage(header, payload, connection);
    if (packet == 1) world.manager->processSubscriptionDataMessage(payload, connection);
    if (packet == 2) world.manager->processUpdateStreams(header, payload, connection);
    if (packet == 3) {
        world.provider->answer(world.provider->numSent() - 1, RequestResult::FINAL_RESPONSE, header, payload);
        world.tick(world.servers[0], 102, 9999);  // as it may have promised
    }

    for (const std::string& fault : world.check()) std::puts(fault.c_str()), std::abort();
    return 0;
}
