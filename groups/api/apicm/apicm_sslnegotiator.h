// After the handshake the server says whether the connection goes on in clear or with TLS. Whoever follows that
// decision is made by a factory: one that knows TLS, or NoSslNegotiatorFactory.
#pragma once

#include <memory>

#include "apism_asyncchannel.h"
#include "apism_firstmessage.h"
#include "apism_sessioninfo.h"
#include "qavso_streamsocket.h"
#include "qor_function.h"
#include "qutl_log.h"

namespace Tarnwell::apicm {

class SslNegotiator {
public:
    enum Result { SUCCESS, TIMEOUT, FAILED, SSL_HANDSHAKE_FAILED, AUTH_FAILURE, INTERNAL_ERROR, CANCELLED };
    static const char* toString(int result);

    // Called at most once, on the channel's thread: with the connection's socket after a success, else without. It may
    // destroy the negotiator.
    using Callback = qor::function<void(int result, std::unique_ptr<qavso::StreamSocket> socket)>;

    virtual ~SslNegotiator() = default;

    [[nodiscard]] virtual int startSslNegotiation() = 0;  // another result than 0: there will be no callback

    // Closes the connection, unless it has been given on; the callback may be told. On the channel's thread.
    virtual void cancel() = 0;
};

// What negotiators have in common: they read the server's messages one after the other, and leave in the socket what
// follows the last one.
class ReadingNegotiator : public SslNegotiator, public std::enable_shared_from_this<ReadingNegotiator> {
public:
    ~ReadingNegotiator() override;

    int startSslNegotiation() override;  // -1 when it was started before, -2 when the channel is closed
    void cancel() override;              // without a callback

protected:
    // What sets one kind of negotiator apart from another.
    struct Dialect {
        qutl::CategoryScope startCategory, readCategory;
        Result lost, damaged;  // when the connection is lost, and when a message is damaged
    };

    // The dialect is never destroyed.
    ReadingNegotiator(Callback callback, std::unique_ptr<apism::AsyncChannel> channel, const Dialect& dialect);

    virtual void onMessage(const apism::FirstMessage& message, const qenbb::Blob& data) = 0;

    [[nodiscard]] int readMessages();  // from the channel, as long as there is one
    bool isFinished() const { return !d_callback; }
    void finish(int result, std::unique_ptr<qavso::StreamSocket> socket = nullptr);

    std::unique_ptr<apism::AsyncChannel> d_channel;
    const qavso::IPv4Address d_peer;

private:
    void onRead(int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data);

    Callback d_callback;  // none once finished
    const Dialect& d_dialect;
    bool d_isStarted = false;
};

class SslNegotiatorFactory {
public:
    virtual ~SslNegotiatorFactory() = default;

    // The connection goes to the negotiator, which writes what it learns into the session information; that outlives
    // it.
    virtual std::shared_ptr<SslNegotiator> create(SslNegotiator::Callback callback,
                                                  std::unique_ptr<apism::AsyncChannel> channel,
                                                  apism::SessionInfo* info) = 0;
};

}  // namespace Tarnwell::apicm
