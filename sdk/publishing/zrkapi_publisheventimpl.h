// The events that a provider fills and publishes: ticks and recaps for subscribers, or contributions. They implement
// PublishEventImpl, which zrkapi_publishevent.h declares. One thread at a time fills an event; any number may read and
// publish it while none does.
#pragma once

#include "zrkapi_messagebuilder.h"
#include "zrkapi_requestimpl.h"

namespace Tarnwell {

class ServicePublishEvent : public PublishEventImpl {
public:
    int eventType() const final { return ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA; }
    Ref<MessageIteratorImpl> createMessageIterator() final;
    Ref<zrkapi_Topic> findRecapTopic(const zrkapi_CorrelationId& id) const final;

    const Ref<ServiceImpl>& service() const { return d_service; }
    bool isContributionEvent() const { return d_service->publisherKind == ServiceImpl::REQUEST_RESPONSE_CONTRIBUTION; }

    // The one of the two kinds below that the service needs.
    static Ref<ServicePublishEvent> create(Ref<ServiceImpl> service, bool isAdmin);

protected:
    explicit ServicePublishEvent(Ref<ServiceImpl> service) : d_service(std::move(service)) {}
    ~ServicePublishEvent() override { d_messages.clear(); }  // before the service, which owns their definitions

    const char* serviceName() const { return d_service->name.string().c_str(); }
    int refuseRecap() const;

    const Ref<ServiceImpl> d_service;
};

class TickPublishEvent final : public ServicePublishEvent {
public:
    TickPublishEvent(Ref<ServiceImpl> service, bool isAdmin)
        : ServicePublishEvent(std::move(service)), d_isAdmin(isAdmin) {}

    [[nodiscard]] int appendMessage(PublishMessageInfo** result, zrkapi_Topic* topic, Name type,
                                    std::optional<int> sequenceNumber) override;
    [[nodiscard]] int appendRecapMessage(PublishMessageInfo** result, const Recap& recap) override;

private:
    int addMessage(PublishMessageInfo** result, SchemaFieldDefImpl& definition,
                   PublishMessageInfo::Metadata&& metadata);
    int refuseType(Name type) const;

    const bool d_isAdmin;
};

// Its messages are the entries of the array `events` in one request, whose operation is their type. They have neither
// numbers nor fragments.
class ContributionPublishEvent final : public ServicePublishEvent {
public:
    explicit ContributionPublishEvent(Ref<ServiceImpl> service) : ServicePublishEvent(std::move(service)) {}

    [[nodiscard]] int appendMessage(PublishMessageInfo** result, zrkapi_Topic* topic, Name type,
                                    std::optional<int> sequenceNumber) override;
    [[nodiscard]] int appendRecapMessage(PublishMessageInfo** result, const Recap& recap) override;

    // As it is now, and free to be changed. Null while the event has no message.
    std::unique_ptr<RequestImpl> copyRequest() const;
    static FieldImpl& eventsElement(const RequestImpl& request);  // of such a copy

private:
    std::shared_ptr<RequestImpl> d_request;
};

}  // namespace Tarnwell
