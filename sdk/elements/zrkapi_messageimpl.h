// One unit of content inside an event. Whoever makes a message fills it before the event is published; from then on it
// doesn't change, and any thread may read it.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "zrkapi_correlationid.h"
#include "zrkapi_handles.h"
#include "zrkapi_ielement.h"

namespace Tarnwell {

// A topic of a provider session. Another session has other topics with the same ids.
struct TopicReference {
    static constexpr int64_t NONE = -1;

    int64_t idIn(int session) const { return session == sessionId ? id : NONE; }

    int64_t id = NONE;
    int sessionId = 0;
};

class MessageImpl : public zrkapi_Message {
public:
    MessageImpl() = default;
    MessageImpl(std::shared_ptr<IElement> elements, const OwnedCorrelationId& id) : elements(std::move(elements)) {
        addCorrelationId(id);
    }

    void addCorrelationId(const OwnedCorrelationId& id);
    void setCorrelationId(const OwnedCorrelationId& id);  // in place of all others
    size_t numCorrelationIds() const { return d_firstId ? 1 + d_otherIds.size() : 0; }
    const OwnedCorrelationId& correlationId(size_t index) const { return index ? d_otherIds[index - 1] : *d_firstId; }

    // The type of a message is the name of its root element; no name without one.
    Name type() const { return elements ? elements->name() : Name(); }

    void print(std::ostream& stream, int level, int spacesPerLevel) const;

    Ref<zrkapi_Service> service;               // owns what the schema says of the elements, so it goes after them
    std::shared_ptr<IElement> elements;        // the root element
    std::shared_ptr<const std::string> topic;  // for the log; null for most messages
    TopicReference providerTopic;              // that the message is about
    int fragmentType = ZRKAPI_FRAGMENT_NONE;
    int recapType = ZRKAPI_RECAPTYPE_NONE;
    std::span<const char> privateData;
    std::optional<zrkapi_TimePoint> timeReceived;

private:
    // Most messages have one id: it needs no memory of its own.
    std::optional<OwnedCorrelationId> d_firstId;
    std::vector<OwnedCorrelationId> d_otherIds;
};

}  // namespace Tarnwell
