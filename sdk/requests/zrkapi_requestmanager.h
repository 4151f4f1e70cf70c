// The application's requests: it makes packets of a request, and events of what becomes of them. Any thread may call
// it.
#pragma once

#include <string_view>
#include <vector>

#include "qutl_log.h"
#include "zrkapi_eventqueueimpl.h"
#include "zrkapi_requestimpl.h"
#include "zrkapi_sessioncontext.h"

namespace Tarnwell {

// The packets of one request. Most have one, and that takes nothing from the heap, for which a header is large.
class RequestParts {
public:
    RequestPart& add() {
        if (d_size == 1) d_several.push_back(std::move(d_only));
        return d_size++ == 0 ? d_only : d_several.emplace_back();
    }
    const RequestPart* begin() const { return d_size > 1 ? d_several.data() : &d_only; }
    const RequestPart* end() const { return begin() + d_size; }

private:
    size_t d_size = 0;
    RequestPart d_only;
    std::vector<RequestPart> d_several;
};

class RequestManager : public std::enable_shared_from_this<RequestManager> {
public:
    explicit RequestManager(const SessionContext& context);

    // The work of sending, which needs no lock. The route is the stream handle of the subscription whose way the
    // request should take. 0, or a code and the last error.
    [[nodiscard]] int encode(RequestParts* parts, const RequestImpl& request, std::string_view label,
                             std::optional<uint64_t> preferredRoute) const;

    // Hands the parts over, under the lock under which the id was entered; never waits and never calls back. 0, and
    // then events follow, in the queue or without one in the session's; or a code and the last error, and the id is
    // released.
    [[nodiscard]] int send(std::span<const RequestPart> parts, const RequestImpl& request, const OwnedCorrelationId& id,
                           Ref<UserHandleImpl> identity, Ref<EventQueueImpl> queue);

    const std::shared_ptr<const Canceller>& canceller() const { return d_canceller; }

private:
    struct Request;

    void handleRequestResult(const Request& request, RequestResult::Type result, const apimsg::MessageProlog& header,
                             const qenbb::Blob& payload) const;
    Ref<EventImpl> createFailure(const Request& request, RequestResult::Type result,
                                 const apimsg::MessageProlog& header) const;
    int failInternally(const char* text) const;

    const SessionContext d_context;
    const std::shared_ptr<const Canceller> d_canceller;
    qutl::ObjectCategory d_category;
};

}  // namespace Tarnwell
