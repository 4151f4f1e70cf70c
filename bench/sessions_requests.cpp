// The requests of requests_echo.cpp on a platform connection, without the session above it. The difference is what
// encoding, decoding, fail-over and events cost.
#include <semaphore>

#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "requests_scenarios.h"
#include "standin.h"
#include "zrkapi_platformproxyimpl.h"

using namespace Tarnwell;
using apimsg::MessageProlog;
using apimsg::MessageType;

namespace {

class Proxy {
public:
    Proxy() {
        PlatformProxyConfig config;
        config.serverAddresses = {{"127.0.0.1", static_cast<unsigned short>(d_server.port())}};
        config.blobBufferFactory = std::make_shared<qenbb::PooledBlobBufferFactory>(1000);
        config.timerScheduler = std::make_shared<qenmt::TimerEventScheduler>();
        config.messageHandler = [](auto&&...) {};
        d_proxy = PlatformProxyImplDefaultFactory().create(config);
        const auto onEvent = [this](PlatformTransport::EventType type, int, const ConnectionContext& context) {
            if (type != PlatformTransport::CONNECTED) return;
            // send() addresses PRIMARY_CONNECTION, so this has to be set before the release lets
            // the constructor go on.
            d_proxy->setPrimaryConnection(context);
            d_numDone.release();
        };
        require(d_proxy->start() == 0 && d_proxy->startPlatform(0, onEvent, {30, 0}) == 0);
        d_numDone.acquire();
        // The server waits in poll() and looks at the flag when that returns, so the first request
        // is still unread when serve() takes over.
        d_server.takeOver();
    }
    ~Proxy() { d_proxy->stop(false); }

    void send() {
        MessageProlog header(MessageType::REQUEST, 1);
        header.setPayloadNumBytes(d_payload.length());
        const auto onResponse = [this](auto&&...) { d_numDone.release(); };
        int id;
        require(d_proxy->sendRequest(&header, d_payload, nullptr, onResponse, &id, PRIMARY_CONNECTION) == 0);
    }
    // Takes one response, whichever request it answers.
    void receive() { d_numDone.acquire(); }

private:
    // Declared before the server, which needs its port.
    const bench::StandIn d_host{nullptr};
    EchoServer d_server{echoPackets, d_host.port()};
    const qenbb::Blob d_payload = qenbb::BlobUtil::copyOf(PAYLOAD);
    std::counting_semaphore<> d_numDone{0};
    std::shared_ptr<PlatformProxy> d_proxy;
};

const bool s_isRegistered = [] {
    addScenario("one request at a time, the proxy alone/ours", oneAtATime<Proxy>)->UseManualTime();
    addScenario("1000 requests outstanding, the proxy alone/ours", manyOutstanding<Proxy>)->UseRealTime();
    return true;
}();

}  // namespace
