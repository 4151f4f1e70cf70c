// Any sequence of requests, ticks, recaps, and of topics, services and connections that come and go. A step has three
// bytes: what happens, to which connection and topic, and a number. Without connections no subscriber is left.
#include <cstdlib>

#include "zrkapi_testprovider.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    TestProvider test;
    // The bytes left over after the last full step choose this: 7 bytes give two steps with recaps
    // supported, 6 bytes give two steps without.
    const bool supportsRecap = size % 3 != 0;
    // The flag belongs to the service object, so it is set again whenever the service is
    // registered anew.
    const auto registerService = [&] { test.registerService("//n/s")->publisherSupportsRecap = supportsRecap; };
    registerService();
    const ConnectionContext connections[] = {test.A, test.B, test.C};
    const char* const names[] = {
        "//n/s/a", "//n/s/b", "//n/S/a?x", "//n/s/ZRK:CONTROL/TOPICLIST", "//n/s/ZRKCONTROL/TOPICLIST",
        "//n/x/a", "//n/s/",  "//n/s/?"};
    // Holds the last topic created under each name, null until then. Deletion doesn't clear it, so
    // later steps also reach topics that have ended.
    Ref<TopicImpl> created[std::size(names)];
    std::vector<OwnedCorrelationId> recapIds;

    for (; size >= 3; data += 3, size -= 3) {
        // A byte of 29 picks connection 29 / 8 % 3 = 0, which is A, and name 29 % 8 = 5,
        // "//n/x/a", whose service isn't registered.
        const ConnectionContext& connection = connections[data[1] / 8 % 3];
        const char* const name = names[data[1] % 8];
        Ref<TopicImpl>& topic = created[data[1] % 8];
        // The signed byte gives -128 to 127. Topic ids are negative, so unsubscribing and
        // resubscribing can hit real topics.
        const int number = static_cast<int8_t>(data[2]);
        const auto event = make<TestPublishEvent>();
        // An id kept here leaves its recap unanswered; case 10 destroys the newest one, which
        // breaks that recap off.
        for (const OwnedCorrelationId& id : test.takeIds()) recapIds.push_back(id);
        switch (data[0] % 12) {
            case 0:
                test.subscribe(connection, {name}, number);
                break;
            case 1:
                test.resubscribe(connection, {{name, number}});
                break;
            case 2:
                test.unsubscribe(connection, {number});
                break;
            case 3:
                test.subscribers->handleConnectionDown(connection);
                break;
            case 4:
                topic = test.create(name);
                break;
            case 5:
                test.topics->deleteTopics({&topic, 1});
                break;
            case 6:
                test.topics->terminateSubscriptionsOnTopics({&topic, 1}, nullptr);
                break;
            case 7:
                if (topic) event->addTick(topic);
                break;
            case 8:
                if (topic) event->addTick(topic, number);
                break;
            case 9:
                // The newest id may belong to another topic or be used up, so refusals are
                // exercised too.
                if (topic && !recapIds.empty()) event->addRecap(topic, recapIds.back(), data[2] % 4);
                break;
            case 10:
                if (!recapIds.empty()) recapIds.pop_back();
                break;
            default:
                test.deregister("//n/s"), registerService();
        }
        (void)test.subscribers->publish(*event);
    }

    // This must precede the checks, since any subscription still held would make them abort.
    for (const ConnectionContext& connection : connections) test.subscribers->handleConnectionDown(connection);
    if (test.subscribers->numSubscribedTopics() != 0 || test.subscribers->numSubscribedConnections() != 0) std::abort();
    for (const Ref<TopicImpl>& topic : created) {
        if (topic && topic->isActive()) std::abort();
    }
    return 0;
}
