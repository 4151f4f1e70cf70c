// The transport to a server that lives in this process. The library has no such server: whoever has one registers a
// factory of connections, and the sessions that are made from then on use it in place of TCP.
#pragma once

#include "qormt_mutex.h"
#include "zrkapi_platformtransport.h"

namespace Tarnwell {

// The server's side of one platform. The callbacks may be called on any thread, also inside these functions. Outside of
// them they wait while the session is far behind: the server must then hold no lock that these functions need.
class PlatformTransportInProcConnection {
public:
    using EventType = PlatformTransport::EventType;
    using EventCallback = PlatformTransport::EventCallback;
    using MessageCallback =
        std::function<void(const std::shared_ptr<apimsg::MessageProlog>& header, const qenbb::Blob& payload)>;

    virtual ~PlatformTransportInProcConnection() = default;

    // As start() and stop() of a transport: a session that stops waits for FAILED or TERMINATED.
    [[nodiscard]] virtual int open(EventCallback eventCallback, MessageCallback messageCallback,
                                   const qors::TimeInterval& connectTimeout) = 0;
    virtual void close() = 0;

    [[nodiscard]] virtual int sendMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload) = 0;
    virtual std::optional<std::string> getProperty(const std::string& name) const = 0;
};

class PlatformTransportInProcConnectionFactory {
public:
    // What the client tells of itself.
    using PropertyLookup = std::function<std::optional<std::string>(const std::string& name)>;

    virtual ~PlatformTransportInProcConnectionFactory() = default;

    // 0, or a code with which every start of that platform will fail. The address is host:port.
    [[nodiscard]] virtual int createConnection(std::shared_ptr<PlatformTransportInProcConnection>* connection,
                                               const std::string& address, const PropertyLookup& clientProperties) = 0;

    // The factories of the process, by name. The one whose name comes first makes all connections.
    static void registerFactory(std::shared_ptr<PlatformTransportInProcConnectionFactory> factory,
                                const std::string& name);
    static void deregisterFactory(const std::string& name);
    static int numFactories();
};

// What the servers of a session report comes on one thread of its manager, in the order in which it was reported.
class PlatformTransportInProcManager : public PlatformTransportManager {
public:
    static constexpr int MAX_PENDING_REPORTS = 50'000;

    class Reporter;

    explicit PlatformTransportInProcManager(int sessionId);
    ~PlatformTransportInProcManager() override;  // stops

    int createTransport(std::shared_ptr<PlatformTransport>* transport, const ServerAddress& address,
                        int platformId) override;
    int start() override;
    void stop() override;  // drops the reports that wait, and all later ones

private:
    const int d_sessionId;
    qutl::ObjectCategory d_category;
    const std::shared_ptr<Reporter> d_reporter;  // shared with the servers, which may report at any time
};

class PlatformTransportInProc : public PlatformTransport, public std::enable_shared_from_this<PlatformTransportInProc> {
public:
    PlatformTransportInProc(std::shared_ptr<PlatformTransportInProcConnection> connection,
                            std::shared_ptr<PlatformTransportInProcManager::Reporter> reporter, std::string address,
                            int sessionId, int platformId);

    int start(EventCallback eventCallback, MessageCallback messageCallback,
              const qors::TimeInterval& connectTimeout) override;
    void stop() override;
    int sendMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload, Loss loss) override;

    int setAddress(const std::string& address) override;  // takes only those that begin with APIRX://
    std::string description() const override { return "InProc: " + address(); }
    std::optional<std::string> getProperty(const std::string& name) const override {
        return d_connection->getProperty(name);
    }

private:
    std::string address() const;
    void trace(int severity, const char* label, const apimsg::MessageProlog& header, const qenbb::Blob& payload) const;

    const std::shared_ptr<PlatformTransportInProcConnection> d_connection;
    const std::shared_ptr<PlatformTransportInProcManager::Reporter> d_reporter;
    qutl::ObjectCategory d_category;

    mutable qormt::Mutex d_mutex;
    std::string d_address GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
