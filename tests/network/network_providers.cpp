#include "network_providers.h"

#include <algorithm>
#include <ostream>
#include <stdexcept>

#include "apimsg_serviceregistration.h"
#include "apimsg_subscription.h"
#include "network_metadata.h"
#include "qenb_stringutil.h"

namespace Tarnwell::network {
namespace {

using namespace apimsg;

void changeRanges(apisc::RangeSet* ranges, const auto& change) {
    for (const auto& [start, end] : change.badRanges) ranges->removeRange(start, end);
    for (const auto& [range, priority] : change.goodRanges) {
        ranges->doAddRangeValue(range.start, range.end, static_cast<int>(priority));
    }
}

}  // namespace

template <class Message, class Handle>
void Providers::serve(int messageType, Handle handle) {
    d_server.serve({messageType}, decoding<Message>(handle));
}

Providers::Providers(Server* server) : d_server(*server) {
    server->subject<Metadata>().define(definitionOf("quotes"));

    serve<RegisterSubscriptionServiceRequest>(
        MessageType::REGISTER_SUBSCRIPTION_SERVICE_REQUEST, [this](const Packet& packet, const auto& request) {
            Registration registration{packet.peer,   Registration::PUBLISHING, request.serviceCode, request.serviceName,
                                      request.group, request.priority};
            if (request.subServiceCodes) changeRanges(&registration.ranges, *request.subServiceCodes);
            packet.answer(MessageType::REGISTER_SUBSCRIPTION_SERVICE_RESPONSE,
                          RegisterSubscriptionServiceResponse{add(std::move(registration))});
        });
    serve<RegisterResolveServiceRequest>(
        MessageType::REGISTER_RESOLVE_SERVICE_REQUEST, [this](const Packet& packet, const auto& request) {
            packet.answer(
                MessageType::REGISTER_RESOLVE_SERVICE_RESPONSE,
                RegisterResolveServiceResponse{add({packet.peer, Registration::RESOLUTION, request.serviceCode})});
        });
    serve<RegisterRequestServiceRequest>(
        MessageType::REGISTER_REQUEST_SERVICE_REQUEST, [this](const Packet& packet, const auto& request) {
            RegisterRequestServiceResponse response;
            for (const auto& [code] : request.list) {
                response.list.push_back({add({packet.peer, Registration::OPERATIONS, code})});
            }
            packet.answer(MessageType::REGISTER_REQUEST_SERVICE_RESPONSE, response);
        });
    serve<DeregisterService>(MessageType::DEREGISTER_SERVICE, [this](const Packet& packet, const auto& request) {
        for (const auto& [code] : request.list) withdraw(packet.peer, code);
    });
    serve<SubServiceCodeStatus>(MessageType::SUB_SERVICE_CODE_STATUS, [this](const Packet& packet, const auto& status) {
        for (const SubServiceCodeStatusEntry& entry : status.list) {
            for (Registration& each : d_registrations) {
                if (each.peer == packet.peer && each.code == entry.serviceCode) changeRanges(&each.ranges, entry);
            }
        }
    });

    for (const int type :
         {MessageType::SUBSCRIPTION_RESPONSE, MessageType::RESUBSCRIPTION_RESPONSE,
          MessageType::UNSUBSCRIPTION_RESPONSE, MessageType::RESOLVE_RESPONSE, MessageType::RESPONSE}) {
        server->serve({type}, std::bind_front(&Providers::takeAnswer, this));
    }

    server->addCommand("providers", "lists what is registered", [this](std::istream&, std::ostream& output) {
        for (const Registration& each : d_registrations) {
            output << each.peer.number() << ' ' << each.code << ' ' << each.serviceName << '\n';
        }
        output << "registered codes: " << d_registrations.size() << '\n';
    });
}

// ---- Registrations

ResultCode Providers::add(Registration registration) {
    ResultCode outcome;
    if (const auto refusal = d_refusals.find(registration.code); refusal != d_refusals.end()) {
        (void)outcome.result.set(1);
        outcome.resultText = refusal->second;
        outcome.sourceId = "simulated network";
        return outcome;
    }
    std::erase_if(d_registrations, [&](const Registration& each) {
        return each.peer == registration.peer && each.part == registration.part && each.code == registration.code;
    });
    d_registrations.push_back(std::move(registration));
    return outcome;
}

void Providers::withdraw(const Peer& peer, std::optional<int> code) {
    const auto isMeant = [&](const auto& each) { return each.peer == peer && each.code == code.value_or(each.code); };
    std::vector<Registration> gone;
    std::ranges::copy_if(d_registrations, std::back_inserter(gone), isMeant);
    std::erase_if(d_registrations, isMeant);
    for (const Registration& registration : gone) {
        for (const auto& listener : d_listeners) listener(registration);
    }

    std::vector<OnAnswer> waiting;
    std::erase_if(d_questions, [&](const auto& entry) {
        if (isMeant(entry.second) && entry.second.onAnswer) waiting.push_back(entry.second.onAnswer);
        return isMeant(entry.second);
    });
    for (const OnAnswer& onAnswer : waiting) onAnswer(nullptr);
}

void Providers::onSessionEnd(const Peer& peer) { withdraw(peer, std::nullopt); }

void Providers::refuse(int code, const std::string& text) {
    run([&] { d_refusals[code] = text; });
}

void Providers::accept(int code) {
    run([&] { d_refusals.erase(code); });
}

std::vector<Registration> Providers::registrations() const {
    return run([&] { return d_registrations; });
}

std::vector<int> Providers::codes(int connection) const {
    std::vector<int> codes;
    for (const Registration& each : registrations()) {
        if (connection == Filter::ANY || each.peer.number() == connection) codes.push_back(each.code);
    }
    return codes;
}

std::vector<Registration> Providers::awaitRegistrations(size_t count) const {
    if (waitUntil([&] { return d_registrations.size() == count; })) return registrations();
    throw std::runtime_error(std::to_string(codes().size()) + " codes are registered, not " + std::to_string(count));
}

Registration Providers::awaitRegistration(int code) const {
    std::optional<Registration> newest;
    const bool isThere = waitUntil([&] {
        for (const Registration& each : d_registrations) {
            if (each.code == code) newest = each;
        }
        return newest.has_value();
    });
    return isThere ? *newest : throw std::runtime_error("Nobody registers the code " + std::to_string(code));
}

std::optional<Registration> Providers::findBest(const std::function<bool(const Registration&)>& fits) const {
    return run([&] {
        std::optional<Registration> best;
        for (const Registration& each : d_registrations) {
            if (fits(each) && (!best || each.priority > best->priority)) best = each;
        }
        return best;
    });
}

std::optional<Registration> Providers::findPublisher(std::string_view serviceName) const {
    return findBest([&](const Registration& each) {
        return each.part == Registration::PUBLISHING &&
               qenb::StringUtil::areEqualCaseless(each.serviceName, serviceName);
    });
}

std::optional<Registration> Providers::find(Registration::Part part, int code) const {
    return findBest([&](const Registration& each) { return each.part == part && each.code == code; });
}

void Providers::onWithdrawal(std::function<void(const Registration&)> listener) {
    run([&] { d_listeners.push_back(std::move(listener)); });
}

// ---- Questions

uint32_t Providers::ask(const Registration& provider, MessageProlog header, const Payload& payload, OnAnswer onAnswer) {
    return run([&] {
        const uint32_t contextId = ++d_lastContextId;
        d_questions.emplace(contextId, Question{provider.peer, provider.code, std::move(onAnswer)});
        header.setContextId(contextId);
        provider.peer.send(header, payload);
        return contextId;
    });
}

uint32_t Providers::subscribe(const Registration& provider, const std::vector<std::string>& topics, int sequenceNumber,
                              OnAnswer onAnswer) {
    SubscriptionRequest request;
    request.topicStringList = topics;
    request.contextList.assign(topics.size(), {0, sequenceNumber});
    return ask(provider, {MessageType::SUBSCRIPTION_REQUEST, provider.code}, request, std::move(onAnswer));
}

void Providers::cancel(uint32_t contextId) {
    run([&] {
        const auto question = d_questions.extract(contextId);
        if (!question) return;
        MessageProlog header(MessageType::CANCEL, 0);
        header.setContextId(contextId);
        question.mapped().peer.send(header);
    });
}

void Providers::takeAnswer(const Packet& packet) {
    const auto found = d_questions.find(packet.header.contextId());
    if (found == d_questions.end() || found->second.peer != packet.peer) return;
    const OnAnswer onAnswer = found->second.onAnswer;
    if (!(packet.header.flags() & MessageProlog::e_PARTIAL)) d_questions.erase(found);
    if (onAnswer) onAnswer(&packet);
}

}  // namespace Tarnwell::network
