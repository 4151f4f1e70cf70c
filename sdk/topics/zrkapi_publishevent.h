// What applications fill with an event formatter: events to publish, and responses to requests.
#pragma once

#include <optional>

#include "zrkapi_eventimpl.h"
#include "zrkapi_value.h"

namespace Tarnwell {

// A message while it is filled. Its elements lie on a stack, with the root element at the bottom; the functions work on
// the one on top. They return 0, or a code that the last error explains.
class PublishMessageInfo {
public:
    virtual ~PublishMessageInfo() = default;

    [[nodiscard]] virtual int setValue(Name name, Value value) = 0;  // an empty value makes the element null
    [[nodiscard]] virtual int appendValue(Value value) = 0;          // to an array

    [[nodiscard]] virtual int pushElement(Name name) = 0;
    [[nodiscard]] virtual int appendElement() = 0;  // to an array, and onto the stack
    [[nodiscard]] virtual int popElement() = 0;
    virtual int depth() const = 0;  // 1 for the root element alone
};

// The messages that the functions below add belong to their event.
class PublishEventImpl : public EventImpl {
public:
    [[nodiscard]] virtual int appendMessage(PublishMessageInfo** result, zrkapi_Topic* topic, Name type,
                                            std::optional<int> sequenceNumber) = 0;

    // A message with the whole present state of a topic. Without a type, the service's own type for that is meant; the
    // id is null unless somebody asked for the recap.
    struct Recap {
        zrkapi_Topic* topic;
        const zrkapi_CorrelationId* id;
        Name type;
        int fragmentType;
        std::optional<int> sequenceNumber;
    };
    [[nodiscard]] virtual int appendRecapMessage(PublishMessageInfo** result, const Recap& recap) = 0;

    // The topic whose recap was asked for under this id, or none.
    virtual Ref<zrkapi_Topic> findRecapTopic(const zrkapi_CorrelationId& id) const = 0;
};

class OutResponseEventImpl : public EventImpl {
public:
    [[nodiscard]] virtual int appendMessage(PublishMessageInfo** result, Name type) = 0;
};

}  // namespace Tarnwell
