// What applications fill with an event formatter, and the provider's managers read: PublishEventImpl for events to
// publish, and OutResponseEventImpl for responses to requests. sdk/publishing holds the classes that implement them.
#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "qenma_multipool.h"
#include "qenma_sequentialallocator.h"
#include "qorma_stdallocator.h"
#include "zrkapi_eventimpl.h"
#include "zrkapi_messageimpl.h"
#include "zrkapi_topicimpl.h"
#include "zrkapi_value.h"

namespace Tarnwell {

// A message while it is filled. Its elements lie on a stack, with the root element at the bottom; the functions work on
// the one on top. They return 0, or a code that the last error explains.
class PublishMessageInfo {
public:
    // Only the messages of ticks and recaps have any of this.
    struct Metadata {
        TopicImpl* topic = nullptr;  // the event holds it
        int eventId = -1;
        std::optional<int> sequenceNumber = {};  // the publisher's own
        int fragmentType = ZRKAPI_FRAGMENT_NONE;
        int recapType = ZRKAPI_RECAPTYPE_NONE;
        std::unique_ptr<const OwnedCorrelationId> recapId = nullptr;  // of the request that it answers
    };

    PublishMessageInfo() = default;
    explicit PublishMessageInfo(Metadata&& metadata) : metadata(std::move(metadata)) {}
    virtual ~PublishMessageInfo() = default;

    [[nodiscard]] virtual int setValue(Name name, Value value) = 0;  // an empty value makes the element null
    [[nodiscard]] virtual int appendValue(Value value) = 0;          // to an array

    [[nodiscard]] virtual int pushElement(Name name) = 0;
    [[nodiscard]] virtual int appendElement() = 0;  // to an array, and onto the stack
    [[nodiscard]] virtual int popElement() = 0;
    virtual int depth() const = 0;  // 1 for the root element alone

    // ---- For publishing

    Metadata metadata;

    // Does what is slow in encoding, before the subscriber manager takes its mutex. False when the message can't be
    // encoded. Two threads may do so at once.
    [[nodiscard]] virtual bool prepare() { return true; }

    // The whole event, as it stands in subscription data, with this id and number; empty when it can't be encoded.
    // Runs under the subscriber manager's mutex, which has copied the bytes when it lets go of it.
    virtual std::string_view encode(int /*eventId*/, int /*sequenceNumber*/) { return {}; }
};

// Owns the messages of an event, which stay in their places. They lie in an arena that begins within the list: an event
// of one tick is one piece of the heap.
class PublishMessageList {
public:
    static constexpr size_t ROOM_FOR_FIRST = 792;

    PublishMessageList() {}  // leaves the room unwritten
    ~PublishMessageList() { clear(); }

    template <class Message, class... Arguments>
    Message& add(Arguments&&... arguments) {
        if (size() == d_messages.capacity()) d_messages.reserve(4 * size() + 1);
        auto* const message = ::new (d_arena.allocate(sizeof(Message))) Message(std::forward<Arguments>(arguments)...);
        d_messages.push_back(message);
        return *message;
    }
    void clear() {
        for (PublishMessageInfo* const message : d_messages) std::destroy_at(message);
        d_messages.clear();
        while (d_formerTopics) std::destroy_at(std::exchange(d_formerTopics, d_formerTopics->next));
    }

    // Holds a topic for the messages to come, and counts a reference only where it changes.
    TopicImpl* hold(zrkapi_Topic* topic) {
        if (d_lastTopic.get() != topic) {
            if (d_lastTopic) {
                void* const place = d_arena.allocate(sizeof(FormerTopic));
                d_formerTopics = ::new (place) FormerTopic{std::move(d_lastTopic), d_formerTopics};
            }
            d_lastTopic = Ref(static_cast<TopicImpl*>(topic));
        }
        return d_lastTopic.get();
    }

    size_t size() const { return d_messages.size(); }
    PublishMessageInfo* operator[](size_t index) const { return d_messages[index]; }
    PublishMessageInfo* back() const { return d_messages.back(); }
    auto begin() const { return d_messages.begin(); }
    auto end() const { return d_messages.end(); }

private:
    struct FormerTopic {
        Ref<TopicImpl> topic;
        FormerTopic* next;
    };

    // Where the arena has its blocks from. Those up to 1 MB are kept for other events: the heap may give them back to
    // the system after each, and get them anew page by page.
    static qorma::Allocator* blockPools() {
        static auto* const pools =
            new qenma::ConcurrentMultipoolAllocator(18, nullptr, {qenma::GrowthStrategy::e_CONSTANT, 1});
        return pools;
    }

    alignas(std::max_align_t) char d_room[alignof(std::max_align_t) + ROOM_FOR_FIRST];  // and for the pointer to it
    qenma::BufferedSequentialAllocator d_arena{d_room, sizeof d_room, {.firstBlockSize = 1000}, blockPools()};
    std::vector<PublishMessageInfo*, qorma::StdAllocator<PublishMessageInfo*>> d_messages{
        qorma::StdAllocator<PublishMessageInfo*>(&d_arena)};
    Ref<TopicImpl> d_lastTopic;
    FormerTopic* d_formerTopics = nullptr;  // in the arena too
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

    const PublishMessageList& messages() const { return d_messages; }

protected:
    PublishMessageList d_messages;
};

class OutResponseEventImpl : public EventImpl {
public:
    [[nodiscard]] virtual int appendMessage(PublishMessageInfo** result, Name type) = 0;

    // Null until one is appended. Its root element is a FieldImpl, its correlation id that of the request.
    const Ref<MessageImpl>& message() const { return d_message; }
    const ServiceImplOperation* operation() const { return d_operation; }  // null for a "PermissionResponse"

protected:
    Ref<MessageImpl> d_message;
    const ServiceImplOperation* d_operation = nullptr;
};

}  // namespace Tarnwell
