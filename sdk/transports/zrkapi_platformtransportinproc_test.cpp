#include "zrkapi_platformtransportinproc.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "apimsg_vocabulary.h"
#include "qormt_latch.h"
#include "zrkapi_testinprocserver.h"

using namespace Tarnwell;
using apimsg::MessageProlog;
using apimsg::MessageType;
using qenbb::Blob;

TEST(PlatformTransportInProc, takesOnlyAddressesWithItsScheme) {
    const TestInProcServer server("a");
    std::shared_ptr<PlatformTransport> transport;
    ASSERT_EQ(PlatformTransportInProcManager(1).createTransport(&transport, {"host", 1}, 0), 0);
    for (const char* address : {"other:2", " APIRX://other"}) EXPECT_EQ(transport->setAddress(address), -1);
    EXPECT_EQ(transport->description(), "InProc: host:1");
    EXPECT_EQ(transport->setAddress("APIRX://other"), 0);
    EXPECT_EQ(transport->description(), "InProc: APIRX://other");
}

TEST(PlatformTransportInProc, holdsBackAServerThatIsTooFastButNeverItsOwnSession) {
    constexpr int NUM_MESSAGES = PlatformTransportInProcManager::MAX_PENDING_REPORTS + 10;
    const TestInProcServer server("a");
    std::shared_ptr<PlatformTransport> transport;
    qormt::Latch mayGoOn(1), isDone(NUM_MESSAGES + 1);
    uint32_t numReceived = 0;
    {
        PlatformTransportInProcManager manager(1);
        ASSERT_EQ(manager.createTransport(&transport, {}, 0), 0);
        ASSERT_EQ(manager.start(), 0);
        const auto onMessage = [&](const MessageProlog& header, const Blob&) {
            EXPECT_EQ(header.contextId(), numReceived++);
            isDone.arrive();
        };
        ASSERT_EQ(transport->start([&](auto&&...) { mayGoOn.wait(); }, onMessage, {}), 0);

        const auto header = std::make_shared<MessageProlog>(MessageType::REQUEST, 1);
        for (int i = 0; i < NUM_MESSAGES; ++i) {
            header->setContextId(i);
            ASSERT_EQ(transport->sendMessage(*header, {}, Loss::FINAL), 0);
        }
        header->setContextId(NUM_MESSAGES);
        const auto report = std::async(std::launch::async, [&] { server.connection->onMessage(header, {}); });
        EXPECT_EQ(report.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
        mayGoOn.arrive();
        isDone.wait();
    }
    transport = nullptr;
    server.connection->onMessage(std::make_shared<MessageProlog>(), {});  // too late: dropped
    EXPECT_EQ(numReceived, NUM_MESSAGES + 1u);
}
