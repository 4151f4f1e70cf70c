#include "zrkapi_topiclistimpl.h"

#include "qutl_log.h"
#include "zrkapi_export.h"
#include "zrkapi_logmessage.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.TopicListImpl");

void warn(const char* text, const zrkapi_CorrelationId& id) {
    ZRK_LOG(WARN) << (LogMessage() << text).addAttribute("CorrelationId", id);
}

}  // namespace

int TopicListImpl::add(std::string topic, const zrkapi_CorrelationId& id, std::optional<TopicReference> source) {
    Entry entry{std::move(topic), id, source};
    {
        qormt::LockGuard guard(d_mutex);
        if (int rc = checkNotLocked()) return rc;
        if (!d_positions.contains(id)) {
            d_entries.push_back(std::move(entry));
            d_positions.emplace(id, d_entries.size() - 1);
            return 0;
        }
    }
    warn(source ? "Correlation id has already been used to add some other topic."
                : "Correlation id has already been used to add some other topic",
         id);
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "The correlationId is already in use");
}

int TopicListImpl::addAttribute(const std::string& name) {
    if (name.empty()) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "No attribute available");
    qormt::LockGuard guard(d_mutex);
    return checkNotLocked();
}

int TopicListImpl::checkNotLocked() const {
    return d_isLockedForUpdate ? fail(ZRKAPI_ERROR_ILLEGAL_STATE, "TopicList is locked for update") : 0;
}

size_t TopicListImpl::size() const {
    qormt::LockGuard guard(d_mutex);
    return d_entries.size();
}

int TopicListImpl::find(const zrkapi_CorrelationId& id, size_t* position) const {
    {
        qormt::LockGuard guard(d_mutex);
        if (const auto found = d_positions.find(id); found != d_positions.end()) {
            *position = found->second;
            return 0;
        }
    }
    warn("Unknown correlation id ", id);
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Unknown correlation id");
}

bool TopicListImpl::setLockedForUpdate(bool isLocked) {
    qormt::LockGuard guard(d_mutex);
    return std::exchange(d_isLockedForUpdate, isLocked);
}

void TopicListImpl::setResult(size_t position, int status, Ref<zrkapi_Message> message) {
    qormt::LockGuard guard(d_mutex);
    Entry& entry = d_entries[position];
    entry.status = status;
    std::swap(entry.message, message);
}

namespace {

using Entry = TopicListImpl::Entry;

TopicListImpl& impl(zrkapi_ResolutionList* list) { return *static_cast<TopicListImpl*>(list); }

template <class List>
List* createList(List* from) {
    if (from) {
        from->addRef();
        return from;
    }
    return exported([]() -> List* { return make<TopicListImpl>().detach(); });
}

int addTopic(zrkapi_ResolutionList* list, const char* topic, zrkapi_CorrelationId id) {
    if (int rc = CorrelationIdUtil::prepare(&id)) return rc;
    return exported([&] { return impl(list).add(topic, id); });
}

struct TopicSource {
    Name messageType;
    Name element;  // holds the topic
};

// Adds the topic that a message of one of these types speaks of.
int addTopicFrom(zrkapi_Message* handle, std::initializer_list<TopicSource> sources, const char* wrongTypeFormat,
                 zrkapi_ResolutionList* list, zrkapi_CorrelationId id) {
    if (int rc = CorrelationIdUtil::prepare(&id)) return rc;
    return exported([&] {
        const MessageImpl& message = *static_cast<MessageImpl*>(handle);
        for (const TopicSource& source : sources) {
            if (message.type() != source.messageType) continue;
            const IElement* const element = message.elements->findElement(source.element);
            const char* topic = nullptr;
            if (element && element->getValueAsString(&topic, 0) == 0 && topic) {
                return impl(list).add(topic, id, message.providerTopic);
            }
            return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Message has no '%s'", source.element.string().c_str());
        }
        const char* const type = zrkapi_Message_typeString(handle);
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, wrongTypeFormat, type ? type : "");
    });
}

const TopicSource& topicSubscribed() {
    static const TopicSource source{Name("TopicSubscribed"), Name("topic")};
    return source;
}

const TopicSource& resolutionSuccess() {
    static const TopicSource source{Name("ResolutionSuccess"), Name("resolvedTopic")};
    return source;
}

// Writes a part of an entry.
template <class Out, class Part>
int readAt(zrkapi_ResolutionList* list, size_t index, const char* wrongIndexText, Out* out, Part part) {
    if (impl(list).read(index, [&](const Entry& entry) { *out = std::invoke(part, entry); })) return 0;
    return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "%s", wrongIndexText);
}

template <class Out, class Part>
int readById(zrkapi_ResolutionList* list, const zrkapi_CorrelationId& id, const char* unsetText, Out* out, Part part) {
    if (id.valueType == ZRKAPI_CORRELATION_UNSET) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "%s", unsetText);
    return exported([&] {
        size_t position = 0;
        if (int rc = impl(list).find(id, &position)) return rc;
        return readAt(list, position, "", out, part);
    });
}

// The message of a topic that was resolved or created; the text for all others may print the index.
int readMessageAt(zrkapi_ResolutionList* list, size_t index, const char* wrongIndexText, zrkapi_Message** message,
                  const char* noSuccessFormat) {
    std::pair<int, zrkapi_Message*> result;
    const auto part = [](const Entry& entry) { return std::pair(entry.status, entry.messageHandle()); };
    if (int rc = readAt(list, index, wrongIndexText, &result, part)) return rc;
    if (result.first != 1) return fail(ZRKAPI_ERROR_UNKNOWN, noSuccessFormat, index);
    *message = result.second;
    return 0;
}

constexpr char wrongResolutionIndex[] = "Invalid ResolutionList index";
constexpr char wrongTopicIndex[] = "Invalid TopicList index";

}  // namespace
}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_ResolutionList* zrkapi_ResolutionList_create(zrkapi_ResolutionList* from) { return createList(from); }

void zrkapi_ResolutionList_destroy(zrkapi_ResolutionList* list) {
    if (list) list->release();
}

int zrkapi_ResolutionList_add(zrkapi_ResolutionList* list, const char* topic, const zrkapi_CorrelationId* id) {
    if (int rc = nonNull({{list, "Null resolution list"}, {topic, "Null topic"}, {id, "Null correlationId"}}))
        return rc;
    return addTopic(list, topic, *id);
}

int zrkapi_ResolutionList_addFromMessage(zrkapi_ResolutionList* list, zrkapi_Message* message,
                                         const zrkapi_CorrelationId* id) {
    if (int rc = nonNull({{list, "Null resolution list"}, {message, "Null message"}, {id, "Null correlationId"}})) {
        return rc;
    }
    return addTopicFrom(message, {topicSubscribed()}, "Illegal message type '%s'", list, *id);
}

int zrkapi_ResolutionList_addAttribute(zrkapi_ResolutionList* list, zrkapi_Name* attribute) {
    if (int rc = nonNull({{list, "Null resolution list"}, {attribute, "Null attribute name"}})) return rc;
    return impl(list).addAttribute(attribute->text);
}

int zrkapi_ResolutionList_size(zrkapi_ResolutionList* list) { return int(get(list, &TopicListImpl::size)); }

int zrkapi_ResolutionList_correlationIdAt(zrkapi_ResolutionList* list, zrkapi_CorrelationId* id, size_t index) {
    if (int rc = nonNull({{list, "Null ResolutionList"}, {id, "Null CorrelationId"}})) return rc;
    return readAt(list, index, wrongResolutionIndex, id, &Entry::id);
}

int zrkapi_ResolutionList_topicStringAt(zrkapi_ResolutionList* list, const char** topic, size_t index) {
    if (int rc = nonNull({{list, "Null ResolutionList"}, {topic, "Null topic string"}})) return rc;
    return readAt(list, index, wrongResolutionIndex, topic, &Entry::topicText);
}

int zrkapi_ResolutionList_statusAt(zrkapi_ResolutionList* list, int* status, size_t index) {
    if (int rc = nonNull({{list, "Null ResolutionList"}, {status, "Null status"}})) return rc;
    return readAt(list, index, wrongResolutionIndex, status, &Entry::status);
}

int zrkapi_ResolutionList_messageAt(zrkapi_ResolutionList* list, zrkapi_Message** message, size_t index) {
    if (int rc = nonNull({{list, "Null ResolutionList"}, {message, "Null element"}})) return rc;
    return readMessageAt(list, index, wrongResolutionIndex, message, "Topic at index %zu is not resolved");
}

int zrkapi_ResolutionList_topicString(zrkapi_ResolutionList* list, const char** topic, const zrkapi_CorrelationId* id) {
    if (int rc = nonNull({{list, "Null ResolutionList"}, {topic, "Null topic string"}, {id, "Null CorrelationId"}})) {
        return rc;
    }
    return readById(list, *id, "Correlation type is not set", topic, &Entry::topicText);
}

int zrkapi_ResolutionList_status(zrkapi_ResolutionList* list, int* status, const zrkapi_CorrelationId* id) {
    if (int rc = nonNull({{list, "Null ResolutionList"}, {status, "Null status"}, {id, "Null CorrelationId"}})) {
        return rc;
    }
    return readById(list, *id, "Correlation type is not set", status, &Entry::status);
}

int zrkapi_ResolutionList_message(zrkapi_ResolutionList* list, zrkapi_Message** message,
                                  const zrkapi_CorrelationId* id) {
    if (int rc = nonNull({{list, "Null ResolutionList"}, {message, "Null element"}, {id, "Null CorrelationId"}})) {
        return rc;
    }
    return readById(list, *id, "CorrelationId type is not set", message, &Entry::messageHandle);
}

int zrkapi_ResolutionList_attribute(zrkapi_ResolutionList* list, zrkapi_Element** element, zrkapi_Name* attribute,
                                    const zrkapi_CorrelationId* id) {
    if (int rc = nonNull({{list, "Null ResolutionList"},
                          {element, "Null element"},
                          {attribute, "Null attribute name"},
                          {id, "Null CorrelationId"}})) {
        return rc;
    }
    if (id->valueType == ZRKAPI_CORRELATION_UNSET) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "CorrelationId type is not set");
    }
    *element = nullptr;
    return 0;
}

int zrkapi_ResolutionList_attributeAt(zrkapi_ResolutionList* list, zrkapi_Element** element, zrkapi_Name* attribute,
                                      size_t index) {
    if (int rc =
            nonNull({{list, "Null ResolutionList"}, {element, "Null element"}, {attribute, "Null attribute name"}})) {
        return rc;
    }
    return readAt(list, index, wrongResolutionIndex, element, [](const Entry&) { return nullptr; });
}

zrkapi_Element* zrkapi_ResolutionList_extractAttributeFromResolutionSuccess(zrkapi_Message* message,
                                                                            zrkapi_Name* attribute) {
    if (!message || !attribute) return nullptr;
    return exported([&]() -> zrkapi_Element* {
        const auto& elements = static_cast<MessageImpl*>(message)->elements;
        return elements ? elements->findElement(Name(attribute)) : nullptr;
    });
}

zrkapi_TopicList* zrkapi_TopicList_create(zrkapi_TopicList* from) { return createList(from); }

void zrkapi_TopicList_destroy(zrkapi_TopicList* list) {
    if (list) list->release();
}

int zrkapi_TopicList_add(zrkapi_TopicList* list, const char* topic, const zrkapi_CorrelationId* id) {
    if (int rc = nonNull({{list, "Null TopicList"}, {topic, "Null topic string"}, {id, "Null CorrelationId"}})) {
        return rc;
    }
    return addTopic(list, topic, *id);
}

int zrkapi_TopicList_addFromMessage(zrkapi_TopicList* list, zrkapi_Message* message, const zrkapi_CorrelationId* id) {
    if (int rc = nonNull({{list, "Null TopicList"}, {message, "Null Message"}, {id, "Null CorrelationId"}})) return rc;
    return addTopicFrom(message, {topicSubscribed(), resolutionSuccess()}, "Invalid message type of '%s'", list, *id);
}

int zrkapi_TopicList_correlationIdAt(zrkapi_TopicList* list, zrkapi_CorrelationId* id, size_t index) {
    if (int rc = nonNull({{list, "Null TopicList"}, {id, "Null CorrelationId"}})) return rc;
    return readAt(list, index, wrongTopicIndex, id, &Entry::id);
}

int zrkapi_TopicList_topicString(zrkapi_TopicList* list, const char** topic, const zrkapi_CorrelationId* id) {
    if (int rc = nonNull({{list, "Null TopicList"}, {topic, "Null topic string"}, {id, "Null CorrelationId"}})) {
        return rc;
    }
    return readById(list, *id, "CorrelationId type is not set", topic, &Entry::topicText);
}

int zrkapi_TopicList_topicStringAt(zrkapi_TopicList* list, const char** topic, size_t index) {
    if (int rc = nonNull({{list, "Null TopicList"}, {topic, "Null topic string"}})) return rc;
    return readAt(list, index, wrongTopicIndex, topic, &Entry::topicText);
}

int zrkapi_TopicList_status(zrkapi_TopicList* list, int* status, const zrkapi_CorrelationId* id) {
    if (int rc = nonNull({{list, "Null TopicList"}, {status, "Null topic status"}, {id, "Null CorrelationId"}})) {
        return rc;
    }
    return readById(list, *id, "CorrelationId type is not set", status, &Entry::status);
}

int zrkapi_TopicList_statusAt(zrkapi_TopicList* list, int* status, size_t index) {
    if (int rc = nonNull({{list, "Null TopicList"}, {status, "Null topic status"}})) return rc;
    return readAt(list, index, wrongTopicIndex, status, &Entry::status);
}

int zrkapi_TopicList_message(zrkapi_TopicList* list, zrkapi_Message** message, const zrkapi_CorrelationId* id) {
    if (int rc = nonNull({{list, "Null TopicList"}, {message, "Null Message"}, {id, "Null CorrelationId"}})) return rc;
    return readById(list, *id, "CorrelationId type is not set", message, &Entry::messageHandle);
}

int zrkapi_TopicList_messageAt(zrkapi_TopicList* list, zrkapi_Message** message, size_t index) {
    if (int rc = nonNull({{list, "Null TopicList"}, {message, "Null Message"}})) return rc;
    return readMessageAt(list, index, wrongTopicIndex, message, "Topic status is not CREATED");
}

int zrkapi_TopicList_size(zrkapi_TopicList* list) { return int(get(list, &TopicListImpl::size)); }
