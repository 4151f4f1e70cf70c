#include "network_moodychannel.h"

#include <poll.h>

#include <utility>

#include "qenbb_blobutil.h"
#include "qors_systemtime.h"

namespace Tarnwell::network {

MoodyChannel::~MoodyChannel() {
    for (const int timer : {d_timer, d_watchTimer}) d_settings.eventManager->deregisterTimer(timer);
}

void MoodyChannel::behave(const Behaviour& behaviour) {
    d_settings.eventManager->deregisterTimer(std::exchange(d_timer, 0));
    d_behaviour = behaviour;
    proceed();
}

void MoodyChannel::take(Step step) {
    d_steps.push_back(std::move(step));
    proceed();
}

void MoodyChannel::takeWithoutReading(Step step) {
    watchForHangUp();
    take([this, step = std::move(step)] {
        d_settings.eventManager->deregisterTimer(std::exchange(d_watchTimer, 0));
        step();
    });
}

// The event manager can't tell the end of a connection from bytes that nobody reads.
void MoodyChannel::watchForHangUp() {
    const auto look = [weak = weak_from_this()] {
        const auto self = weak.lock();
        if (!self) return;
        self->d_watchTimer = 0;
        pollfd socket{self->d_handle, POLLRDHUP, 0};
        poll(&socket, 1, 0) == 1 ? self->close() : self->watchForHangUp();
    };
    d_watchTimer = d_settings.eventManager->registerTimer(
        qors::SystemTime::nowRealtimeClock() + std::chrono::milliseconds(10), look);
}

void MoodyChannel::proceed() {
    for (;;) {
        const auto mood = d_numTaken < d_behaviour.firstStep ? Behaviour::FRIENDLY : d_behaviour.mood;
        if (mood == Behaviour::GONE) return close();
        if (mood == Behaviour::HOSTILE) {
            d_steps.clear();
            d_numBytesGiven += static_cast<uint32_t>(d_behaviour.junk.size());
            (void)d_channel->write(qenbb::BlobUtil::copyOf(d_behaviour.junk));
        }
        if (d_steps.empty() || mood == Behaviour::SILENT) return;
        if (mood == Behaviour::SLOW) return wait();
        takeFirst();
    }
}

void MoodyChannel::takeFirst() {
    const Step step = std::move(d_steps.front());
    d_steps.pop_front();
    ++d_numTaken;
    step();
}

void MoodyChannel::wait() {
    if (d_timer != 0) return;
    d_timer = d_settings.eventManager->registerTimer(qors::SystemTime::nowRealtimeClock() + d_behaviour.delay,
                                                     [weak = weak_from_this()] {
                                                         const auto self = weak.lock();
                                                         if (!self) return;
                                                         self->d_timer = 0;
                                                         self->takeFirst();
                                                         self->proceed();
                                                     });
}

int MoodyChannel::write(const qenbb::Blob& data, int) {
    const auto write = [weak = weak_from_this(), data] {
        const auto self = weak.lock();
        if (!self) return;
        self->d_numBytesGiven += data.length();
        self->take([channel = self.get(), data] { (void)channel->d_channel->write(data); });
    };
    if (d_settings.eventManager->isDispatcherThread()) {
        write();
    } else {
        d_settings.eventManager->execute(write);
    }
    return 0;
}

// Later, as the reader that hears of it may be the one that writes just now.
void MoodyChannel::close() {
    d_settings.eventManager->execute([weak = weak_from_this()] {
        const auto self = weak.lock();
        if (!self) return;
        self->d_channel->close();
        if (const auto onClosed = std::exchange(self->d_onClosed, nullptr)) onClosed();
    });
}

}  // namespace Tarnwell::network
