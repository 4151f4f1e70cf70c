#include "a_ossl_sslchannel.h"

#include "qutl_log.h"

namespace Tarnwell::a_ossl {
namespace {

ZRK_LOG_CATEGORY("SslChannel");

using apiso::Channel;
using qavso::SocketEventType;

struct SslDialect final : Channel::Dialect {
    int failWrite(bool isRaw, int) const override { return isRaw ? -1 : 0; }

    void logMade(const Channel*, int handle) const override {
        ZRK_LOG(TRACE) << "creating sslchannel for handle " << handle;
    }
    void logDestroying(const Channel*) const override {
        ZRK_LOG(TRACE) << "destruct sslchannel, cancelRead...";
        ZRK_LOG(TRACE) << "closing channel...";
    }
    void logDestroyed() const override { ZRK_LOG(TRACE) << "done."; }

    void logReadRequest(int numBytes, bool isClosed, int numPending) const override {
        if (!isClosed && numPending >= numBytes) ZRK_LOG(TRACE) << "enqueueRead: Process data already available";
    }
    void logWatch(int handle, SocketEventType::Enum type, bool isWatched, int result) const override {
        if (type == SocketEventType::READ) {
            if (result != 0) ZRK_LOG(WARN) << "Failed to register Socket " << handle << ", error = " << result;
        } else if (!isWatched) {
            ZRK_LOG_CATEGORY("SslChannel.writeCallback");
            ZRK_LOG(TRACE) << "de-registering socket " << handle << " for WRITE";
        } else if (result == 0) {
            ZRK_LOG(TRACE) << "registered socket " << handle << " for WRITE";
        }
    }
    void logRead(int handle, int room, int result, int, int numPending) const override {
        ZRK_LOG_CATEGORY("SslChannel.readCallback");
        ZRK_LOG(TRACE) << "Socket " << handle << " Read(" << room << ") returned " << result
                       << " pendingDataLen=" << numPending;
    }
    void logAnswer(int handle, int numConsumed, int numNeeded) const override {
        ZRK_LOG(TRACE) << "Socket " << handle << " nConsumed = " << numConsumed << " nNeeded = " << numNeeded;
    }
    void logQueuedWrite(int handle, int numBuffers, int length, int result) const override {
        ZRK_LOG_CATEGORY("SslChannel.writeCallback");
        if (result < 0 && result != qavso::SocketStatus::WOULD_BLOCK) {
            ZRK_LOG(INFO) << "socket(" << handle << ")->write(" << numBuffers << ") = " << result << " d_closed = 0";
        }
        ZRK_LOG(DEBUG) << "socket(" << handle << ")->writev(" << length << ") = " << result << " offset = 0";
    }
    void logClose(int handle, bool wasWatched, bool isReleased) const override {
        if (!isReleased) {
            ZRK_LOG(TRACE) << "processClose for handle " << handle << " deregister=" << wasWatched << " closeHandle=1";
        } else if (wasWatched) {
            ZRK_LOG(TRACE) << "deregisterSocket for handle " << handle;
        }
    }
};
constexpr SslDialect DIALECT;

}  // namespace

SslChannel::SslChannel(std::unique_ptr<StreamSocket> socket, const Settings& settings)
    : Channel(std::move(socket), settings, DIALECT) {}

}  // namespace Tarnwell::a_ossl
