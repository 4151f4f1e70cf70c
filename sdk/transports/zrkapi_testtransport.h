// Transports for tests: what they report is said by the test.
#pragma once

#include <atomic>
#include <map>
#include <new>
#include <vector>

#include "zrkapi_platformtransport.h"

namespace Tarnwell {

// Records what it is asked to do and answers with the results that the test has set.
struct TestTransport : PlatformTransport {
    int start(EventCallback onEvent, MessageCallback onMessage, const qors::TimeInterval&) override {
        // Thrown before the count, so a start without memory leaves numStarts as it was; a start
        // that fails by startResult is counted but keeps the former callbacks.
        if (!hasMemory) throw std::bad_alloc();
        ++numStarts;
        if (startResult != 0) return startResult;
        eventCallback = std::move(onEvent);
        messageCallback = std::move(onMessage);
        return 0;
    }
    void stop() override { ++numStops; }

    int sendMessage(const apimsg::MessageProlog& header, const qenbb::Blob&, Loss) override {
        // Only the headers of accepted messages are kept, in the order of sending; payloads are
        // dropped.
        if (sendResult == 0) sent.push_back(header);
        return sendResult;
    }
    void flush() override { ++numFlushes; }
    Arrival arrivalOfOutput() override {
        // Reads the count anew at each call, so the test can let the queue run empty later. It
        // holds this, and must not be called after the transport is gone.
        return [this] { return queueSize == 0; };
    }

    int setAddress(const std::string& newAddress) override { return address = newAddress, 0; }
    std::string description() const override { return address; }
    std::optional<std::string> getProperty(const std::string& name) const override {
        const auto property = properties.find(name);
        return property == properties.end() ? std::nullopt : std::optional(property->second);
    }

    // As a transport does it: the callbacks may start it again.
    void report(EventType type, int reason = 0) const {
        // start() assigns eventCallback, which would destroy the function while it runs; the copy
        // lives until it returns.
        const auto callback = eventCallback;
        callback(type, reason);
    }
    void receive(const apimsg::MessageProlog& header) const { messageCallback(header, {}); }

    EventCallback eventCallback;
    MessageCallback messageCallback;
    int numStarts = 0, numStops = 0, numFlushes = 0;
    int startResult = 0, sendResult = 0;
    bool hasMemory = true;
    std::atomic<int> queueSize = 0;
    std::vector<apimsg::MessageProlog> sent;
    std::string address;
    std::map<std::string, std::string> properties;
};

struct TestTransportManager : PlatformTransportManager {
    using Transports = std::vector<std::shared_ptr<TestTransport>>;  // by platform id

    explicit TestTransportManager(Transports* transports) : d_transports(*transports) {}

    // The id isn't used: a transport gets the next index, which equals its id only where
    // transports are created in the order 0, 1, 2.
    int createTransport(std::shared_ptr<PlatformTransport>* transport, const ServerAddress& address, int) override {
        *transport = d_transports.emplace_back(std::make_shared<TestTransport>());
        return (*transport)->setAddress(address.toString());
    }
    int start() override { return 0; }
    void stop() override {}

    // Belongs to the creator of the manager and has to outlive it.
    Transports& d_transports;
};

}  // namespace Tarnwell
