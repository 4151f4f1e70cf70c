// What the parts of a session are given, for their tests: a scripted proxy and provider, and the events in a list.
#pragma once

#include <future>
#include <stdexcept>

#include "qenbb_pooledblobbufferfactory.h"
#include "zrkapi_sessioncontext.h"
#include "zrkapi_testplatformproxy.h"
#include "zrkapi_testrequestprovider.h"

namespace Tarnwell {

// The timer scheduler isn't started: a test that needs it gives it a time source, and starts it.
class TestSessionContext : public SessionContext {
public:
    explicit TestSessionContext(
        std::shared_ptr<const AdminServiceHolder> holder = std::make_shared<AdminServiceHolder>()) {
        sessionId = 1;
        adminServiceHolder = std::move(holder);
        blobBufferFactory = std::make_shared<qenbb::PooledBlobBufferFactory>(1000);
        timerScheduler = std::make_shared<qenmt::TimerEventScheduler>();
        internalDispatcher = make<EventDispatcherImpl>(1);
        statusPublisher = [published = d_published](Ref<EventImpl> event) {
            qormt::LockGuard guard(published->mutex);
            published->events.push_back(std::move(event));
            return PublishResult::QUEUED;
        };
        correlationRegistry = std::make_shared<CorrelationRegistry>();
        platformProxy = proxy;
        serviceConnectionView = std::make_shared<ServiceConnectionView>();
        requestProvider = provider;
        if (internalDispatcher->start() != 0) throw std::runtime_error("The dispatcher has no thread");
    }
    ~TestSessionContext() { (void)internalDispatcher->stop(); }

    // Returns when the dispatcher has run the jobs that it has now.
    void settle() const {
        std::promise<void> isDone;
        if (internalDispatcher->enqueueOnDispatchQueue([&] { isDone.set_value(); }) != 0) {
            throw std::runtime_error("The dispatcher is stopped");
        }
        isDone.get_future().wait();
    }

    // Those since the last call, as a session's queue hands them out.
    std::vector<Ref<EventImpl>> takeEvents() {
        qormt::LockGuard guard(d_published->mutex);
        std::vector<Ref<EventImpl>> events = std::exchange(d_published->events, {});
        guard.unlock();
        for (const Ref<EventImpl>& event : events) event->beforeDelivery();
        std::erase_if(events, [](const Ref<EventImpl>& event) { return event->isInternal(); });
        return events;
    }
    std::vector<Ref<MessageImpl>> takeMessages() {
        std::vector<Ref<MessageImpl>> messages;
        for (const Ref<EventImpl>& event : takeEvents()) {
            const Ref<MessageIteratorImpl> iterator = event->createMessageIterator();
            while (zrkapi_Message* message = iterator->next())
                messages.emplace_back(static_cast<MessageImpl*>(message));
        }
        return messages;
    }

    const std::shared_ptr<TestPlatformProxy> proxy = std::make_shared<TestPlatformProxy>();
    const std::shared_ptr<TestRequestProvider> provider = std::make_shared<TestRequestProvider>();

private:
    struct Published {
        qormt::Mutex mutex;
        std::vector<Ref<EventImpl>> events;
    };
    const std::shared_ptr<Published> d_published = std::make_shared<Published>();
};

}  // namespace Tarnwell
