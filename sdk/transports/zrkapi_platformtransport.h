// How packets get to one server and back. A platform connection drives one transport, over TCP or within the process.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "apimsg_messageprolog.h"
#include "qavmt_framedblob.h"
#include "qenbb_blob.h"
#include "qors_timeinterval.h"
#include "qutl_log.h"
#include "zrkapi_sessionparametersimpl.h"

namespace Tarnwell {

using qavmt::Loss;

constexpr int MAX_PAYLOAD_LENGTH = (12 << 20) - 1;

// Whether no server takes the payload; that is logged.
inline bool isTooLarge(const qenbb::Blob& payload, const qutl::CategoryHolder& category) {
    constexpr int limit = MAX_PAYLOAD_LENGTH + 1;
    if (payload.length() < limit) return false;
    ZRK_LOG_TO(category, WARN) << "Message is too large to send, size = " << payload.length() << " limit = " << limit;
    return true;
}

// Any thread may call these, also from the callbacks. The callbacks of one start() run on the transport's own threads,
// one at a time and with none of its locks held; never inside start(), stop() or sendMessage().
class PlatformTransport {
public:
    enum EventType {
        CONNECTED = 1,
        FAILED,     // couldn't connect; the reason is the connection layer's code
        TERMINATED  // an established connection is gone
    };
    using EventCallback = std::function<void(EventType, int reason)>;
    using MessageCallback = std::function<void(const apimsg::MessageProlog& header, const qenbb::Blob& payload)>;

    struct EncryptionInfo {
        int status = 0;      // 0 none, 1 only for the authorization, 2 encrypted
        std::string cipher;  // with status 2
    };

    virtual ~PlatformTransport() = default;

    // 0, and then CONNECTED or FAILED; or a code, and no event.
    [[nodiscard]] virtual int start(EventCallback eventCallback, MessageCallback messageCallback,
                                    const qors::TimeInterval& connectTimeout) = 0;
    // Ends what start() began: FAILED follows, or TERMINATED.
    virtual void stop() = 0;

    // 0 when the packet is written or waits to be written. Never blocks.
    [[nodiscard]] virtual int sendMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                                          Loss loss) = 0;
    // Waits while too much output is waiting.
    virtual void flush() {}

    // Tells whether all that has been sent by now has arrived, or never will, as its connection has ended and has told
    // so. To be asked while the transport lives.
    using Arrival = std::function<bool()>;
    virtual Arrival arrivalOfOutput() {
        return [] { return true; };
    }
    // How many of its connections have ended before all had arrived whose loss is final.
    virtual int numLosses() const { return 0; }

    [[nodiscard]] virtual int setAddress(const std::string& address) = 0;  // host:port, for the next start(); 0 or -1
    virtual std::string description() const = 0;

    // Of the connection that is up. A property is what the server has told of itself.
    virtual std::optional<std::string> getProperty(const std::string& name) const = 0;
    virtual std::optional<EncryptionInfo> sessionInfo() const { return EncryptionInfo(); }

protected:
    // Logs a packet: its header, and at TRACE all of it.
    static void traceMessage(const qutl::CategoryHolder& category, int severity, const char* label,
                             const apimsg::MessageProlog& header, const qenbb::Blob& payload, const std::string& peer);
};

std::ostream& operator<<(std::ostream& stream, PlatformTransport::EventType type);

// Makes the transports of one session, and runs what they share.
class PlatformTransportManager {
public:
    virtual ~PlatformTransportManager() = default;

    [[nodiscard]] virtual int createTransport(std::shared_ptr<PlatformTransport>* transport,
                                              const ServerAddress& address, int platformId) = 0;

    [[nodiscard]] virtual int start() = 0;  // may be tried again when it has failed
    virtual void stop() = 0;                // when all transports have ended
};

}  // namespace Tarnwell
