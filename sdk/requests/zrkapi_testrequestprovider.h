// A request provider for tests: it keeps what was sent, and the test gives the outcomes.
#pragma once

#include <deque>
#include <utility>

#include "qormt_mutex.h"
#include "zrkapi_requestprovider.h"

namespace Tarnwell {

class TestRequestProvider : public RequestProvider {
public:
    struct Request {
        std::vector<RequestPart> parts;
        OwnedCorrelationId id;  // this and the callback go when the request ends
        ResponseCallback callback;
        RequestSettings settings;
        bool isCancelled = false;

        const apimsg::MessageProlog& header() const { return parts.front().header; }
        const qenbb::Blob& payload() const { return parts.front().payload; }
        bool isOpen() const { return callback != nullptr; }
    };

    // Requests are numbered from 0, in the order of their sending.
    size_t numSent() const {
        qormt::LockGuard guard(d_mutex);
        return d_requests.size();
    }
    const Request& sent(size_t number) const {
        qormt::LockGuard guard(d_mutex);
        return d_requests.at(number);
    }
    const Request& last() const { return sent(numSent() - 1); }
    std::vector<size_t> open() const {
        qormt::LockGuard guard(d_mutex);
        std::vector<size_t> numbers;
        for (size_t number = 0; number < d_requests.size(); ++number) {
            if (d_requests[number].isOpen()) numbers.push_back(number);
        }
        return numbers;
    }

    // Calls back on this thread, unless the request has ended.
    void answer(size_t number, RequestResult::Type result, const apimsg::MessageProlog& header = {},
                const qenbb::Blob& payload = {}) {
        OwnedCorrelationId id;
        qormt::LockGuard guard(d_mutex);
        Request& request = d_requests.at(number);
        const ResponseCallback callback = request.callback;
        if (result != RequestResult::PARTIAL_RESPONSE) request.callback = nullptr, id = std::exchange(request.id, {});
        guard.unlock();
        if (callback) callback(result, header, payload);
    }

    int send(std::span<const RequestPart> parts, const OwnedCorrelationId& id, ResponseCallback callback,
             const RequestSettings& settings) override {
        qormt::LockGuard guard(d_mutex);
        if (d_isStopped) return -1;
        d_requests.push_back({{parts.begin(), parts.end()}, id, std::move(callback), settings});
        return 0;
    }
    void cancelRequest(const OwnedCorrelationId& id) override {
        ResponseCallback callback;
        qormt::LockGuard guard(d_mutex);
        for (Request& request : d_requests) {
            if (!request.isOpen() || !request.id.isCopyOf(id)) continue;
            callback = std::exchange(request.callback, nullptr);
            request.id = {};
            request.isCancelled = true;
        }
    }
    void failover(const std::set<unsigned>& serviceCodes) override {
        qormt::LockGuard guard(d_mutex);
        failovers.insert(failovers.end(), serviceCodes.begin(), serviceCodes.end());
    }
    std::optional<Ref<UserHandleImpl>> identityForServiceCode(unsigned serviceCode) const override {
        for (const size_t number : open()) {
            if (unsigned(sent(number).header().serviceCode()) == serviceCode) return sent(number).settings.identity;
        }
        return std::nullopt;
    }
    PlatformTransport::Arrival departureOfContributions() const override { return nullptr; }
    int numLostContributions() const override { return 0; }
    void cancelRequestsForIdentity(const UserHandleImpl& identity) override {
        for (const size_t number : open()) {
            const RequestSettings& settings = sent(number).settings;
            if (settings.identity.get() != &identity || settings.outlivesAuthorization) continue;
            answer(number, RequestResult::AUTH_FAILURE);
        }
    }
    void stop() override {
        qormt::LockGuard guard(d_mutex);
        d_isStopped = true;
        guard.unlock();
        for (const size_t number : open()) answer(number, RequestResult::IO_ERROR);
    }

    std::vector<unsigned> failovers;

private:
    mutable qormt::Mutex d_mutex;
    std::deque<Request> d_requests;
    bool d_isStopped = false;
};

}  // namespace Tarnwell
