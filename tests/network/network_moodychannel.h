// The server's end of a connection, which treats its client as it is told to. Whatever the server does there is a step:
// the greeting is step 0, the grant 1, the decision on TLS 2, and every later packet another one.
#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <memory>
#include <string>

#include "apiso_channel.h"

namespace Tarnwell::network {

struct Behaviour {
    enum Mood {
        FRIENDLY,
        SLOW,     // every step takes its time
        SILENT,   // the steps wait for another mood
        HOSTILE,  // there is junk in place of each step
        GONE      // the connection is closed
    };

    Mood mood = FRIENDLY;
    int firstStep = 0;  // all before it are friendly
    std::chrono::milliseconds delay{200};
    std::string junk = std::string(24, '\xff');
};

// Lives on its event manager's thread. Others may write and close; that is done there a little later.
class MoodyChannel : public qavmt::AsyncChannel, public std::enable_shared_from_this<MoodyChannel> {
public:
    using Step = std::function<void()>;

    MoodyChannel(std::unique_ptr<qavso::StreamSocket> socket, const apiso::Channel::Settings& settings,
                 std::function<void()> onClosed)
        : d_settings(settings),
          d_handle(socket->handle()),
          d_channel(std::make_unique<apiso::Channel>(std::move(socket), settings)),
          d_onClosed(std::move(onClosed)) {}
    ~MoodyChannel() override;

    void behave(const Behaviour& behaviour);
    void take(Step step);
    // For a step that hands the socket over with what has come. Closes when the client goes away meanwhile.
    void takeWithoutReading(Step step);

    // For a while the connection is somebody else's, who may come back with another socket on it.
    std::unique_ptr<qavso::StreamSocket> release() { return d_channel->release(); }
    void resume(std::unique_ptr<qavso::StreamSocket> socket) {
        d_numBytesGiven -= static_cast<uint32_t>(d_channel->numBytesWritten());
        d_channel = std::make_unique<apiso::Channel>(std::move(socket), d_settings);
    }

    // Of what was written, in steps that wait or behind a full socket.
    size_t numBytesWaiting() const { return d_numBytesGiven - static_cast<uint32_t>(d_channel->numBytesWritten()); }

    int timedRead(int numBytes, const qors::TimeInterval& timeOut, ReadCallback callback) override {
        return d_channel->timedRead(numBytes, timeOut, std::move(callback));
    }
    int write(const qenbb::Blob& data, int highWaterMark = INT_MAX) override;
    int setSocketOption(int option, int level, int value) override {
        return d_channel->setSocketOption(option, level, value);
    }
    void cancelRead() override { d_channel->cancelRead(); }
    void close() override;
    qavso::IPv4Address localAddress() const override { return d_channel->localAddress(); }
    qavso::IPv4Address peerAddress() const override { return d_channel->peerAddress(); }

private:
    void proceed();
    void takeFirst();
    void wait();
    void watchForHangUp();

    const apiso::Channel::Settings d_settings;
    const int d_handle;
    std::unique_ptr<apiso::Channel> d_channel;
    std::function<void()> d_onClosed;  // none once told
    Behaviour d_behaviour;
    std::deque<Step> d_steps;  // that wait
    int d_numTaken = 0;
    uint32_t d_numBytesGiven = 0;  // wraps around, as the channel's count does
    int d_timer = 0;
    int d_watchTimer = 0;
};

}  // namespace Tarnwell::network
