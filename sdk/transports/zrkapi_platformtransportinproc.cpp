#include "zrkapi_platformtransportinproc.h"

#include <map>
#include <utility>

#include "qenmt_threadpool.h"
#include "qormt_condition.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_logmessage.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using qenbb::Blob;
using qormt::LockGuard;
using qutl::Severity;

namespace {

using Factory = PlatformTransportInProcConnectionFactory;

struct Registry {
    using Factories = std::map<std::string, std::shared_ptr<Factory>>;

    static Registry& instance() {
        static Registry& registry = *new Registry;
        return registry;
    }

    std::shared_ptr<Factory> first() {
        LockGuard guard(mutex);
        return factories.empty() ? nullptr : factories.begin()->second;
    }

    qormt::Mutex mutex;
    Factories factories GUARDED_BY(mutex);
};

std::optional<std::string> findClientProperty(const std::string& name) {
    if (name == "ALIVE_REQUEST_SUPPORTED" || name == "APIVANT_SUPPORTED") return "Y";
    return std::nullopt;
}

// While a session calls its server, this thread may hold locks that the thread of the reports is waiting for.
class CallOfServer {
public:
    CallOfServer() { ++s_depth; }
    ~CallOfServer() { --s_depth; }
    static bool isUnderWay() { return s_depth > 0; }

private:
    static inline thread_local int s_depth = 0;
};

}  // namespace

// ---- Factories. Those that go are released with no lock held.

void Factory::registerFactory(std::shared_ptr<Factory> factory, const std::string& name) {
    Registry& registry = Registry::instance();
    LockGuard guard(registry.mutex);
    registry.factories[name].swap(factory);
}

void Factory::deregisterFactory(const std::string& name) {
    Registry& registry = Registry::instance();
    Registry::Factories::node_type removed;
    LockGuard guard(registry.mutex);
    removed = registry.factories.extract(name);
}

int Factory::numFactories() {
    Registry& registry = Registry::instance();
    LockGuard guard(registry.mutex);
    return static_cast<int>(registry.factories.size());
}

// ---- Manager

// One thread, which holds back a server that reports too fast, unless that would make it wait for itself.
class PlatformTransportInProcManager::Reporter {
public:
    int start() {
        LockGuard guard(d_mutex);
        const int rc = d_thread.start();
        d_isStarted = rc == 0;
        return rc;
    }

    void stop() {
        {
            LockGuard guard(d_mutex);
            d_isStarted = false;
            d_hasRoom.broadcast();
        }
        d_thread.shutdown();
    }

    void submit(qenmt::Job report) {
        if (!CallOfServer::isUnderWay() && !d_thread.isWorker()) waitForRoom();
        (void)d_thread.enqueueJob([this, report = std::move(report)] {
            report();
            LockGuard guard(d_mutex);
            d_hasRoom.broadcast();
        });
    }

private:
    void waitForRoom() {
        LockGuard guard(d_mutex);
        while (d_isStarted && d_thread.numPendingJobs() >= MAX_PENDING_REPORTS) d_hasRoom.wait(d_mutex);
    }

    qormt::Mutex d_mutex;
    qormt::Condition d_hasRoom;
    bool d_isStarted GUARDED_BY(d_mutex) = false;
    qenmt::ThreadPool d_thread{{}, 1, 1, 10'000};  // ends first
};

PlatformTransportInProcManager::PlatformTransportInProcManager(int sessionId)
    : d_sessionId(sessionId), d_reporter(std::make_shared<Reporter>()) {
    LoggingUtil::initInstanceCategory(&d_category, "TransportManagerInProc", sessionId);
}

PlatformTransportInProcManager::~PlatformTransportInProcManager() { d_reporter->stop(); }

int PlatformTransportInProcManager::createTransport(std::shared_ptr<PlatformTransport>* transport,
                                                    const ServerAddress& address, int platformId) {
    const std::shared_ptr<Factory> factory = Registry::instance().first();
    if (!factory) {
        ZRK_LOG_TO(d_category, ERROR) << "Factory not Registered";
        return -1;
    }
    std::shared_ptr<PlatformTransportInProcConnection> connection;
    if (const int rc = factory->createConnection(&connection, address.toString(), findClientProperty)) return rc;
    *transport = std::make_shared<PlatformTransportInProc>(std::move(connection), d_reporter, address.toString(),
                                                           d_sessionId, platformId);
    return 0;
}

int PlatformTransportInProcManager::start() {
    const int rc = d_reporter->start();
    if (rc != 0) ZRK_LOG_TO(d_category, ERROR) << "Failed to start the ThreadPool";
    return rc;
}

void PlatformTransportInProcManager::stop() { d_reporter->stop(); }

// ---- Transport

PlatformTransportInProc::PlatformTransportInProc(std::shared_ptr<PlatformTransportInProcConnection> connection,
                                                 std::shared_ptr<PlatformTransportInProcManager::Reporter> reporter,
                                                 std::string address, int sessionId, int platformId)
    : d_connection(std::move(connection)), d_reporter(std::move(reporter)), d_address(std::move(address)) {
    LoggingUtil::initCategoryHolder(&d_category, "TransportInProc.{" + std::to_string(sessionId) + "}.<" + d_address +
                                                     "> { platformId=" + std::to_string(platformId) + " } ");
}

// What the server is given holds no reference to this transport, which holds the server's connection.
int PlatformTransportInProc::start(EventCallback eventCallback, MessageCallback messageCallback,
                                   const qors::TimeInterval& connectTimeout) {
    ZRK_LOG_TO(d_category, TRACE) << "Start called !";
    const auto onEvent = [reporter = d_reporter, callback = std::move(eventCallback)](EventType type, int reason) {
        reporter->submit([=] { callback(type, reason); });
    };
    const auto onMessage = [reporter = d_reporter, weak = weak_from_this(),
                            callback = std::make_shared<MessageCallback>(std::move(messageCallback))](
                               const std::shared_ptr<MessageProlog>& header, const Blob& payload) {
        reporter->submit([=] {
            if (const auto self = weak.lock()) self->trace(Severity::TRACE, "Received", *header, payload);
            (*callback)(*header, payload);
        });
    };
    const CallOfServer call;
    const int rc = d_connection->open(onEvent, onMessage, connectTimeout);
    if (rc != 0) {
        ZRK_LOG_TO(d_category, ERROR) << (LogMessage() << "Failed to open Connection").addAttribute("ResultCode", rc);
    }
    return rc;
}

void PlatformTransportInProc::stop() {
    const CallOfServer call;
    d_connection->close();
}

int PlatformTransportInProc::sendMessage(const MessageProlog& header, const Blob& payload, Loss) {
    const CallOfServer call;
    const int rc = d_connection->sendMessage(header, payload);
    trace(rc == 0 ? Severity::TRACE : Severity::WARN, rc == 0 ? "Sent" : "Fail", header, payload);
    return rc;
}

void PlatformTransportInProc::trace(int severity, const char* label, const MessageProlog& header,
                                    const Blob& payload) const {
    if (qutl::isWanted(d_category, severity)) traceMessage(d_category, severity, label, header, payload, address());
}

int PlatformTransportInProc::setAddress(const std::string& address) {
    if (!address.starts_with("APIRX://")) return -1;
    LockGuard guard(d_mutex);
    d_address = address;
    return 0;
}

std::string PlatformTransportInProc::address() const {
    LockGuard guard(d_mutex);
    return d_address;
}

}  // namespace Tarnwell
