// Every message type of the library, for tests of what is written once for all of them: those here, and in them the
// rest.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "a_cfgrelaymsg_schema.h"
#include "apims_messages.h"
#include "apimsg_authorization.h"
#include "apimsg_delivery.h"
#include "apimsg_initialpaint.h"
#include "apimsg_messageoptiontypes.h"
#include "apimsg_resolution.h"
#include "apimsg_sapmsgs.h"
#include "apimsg_serviceregistration.h"
#include "apimsg_stream.h"
#include "apimsg_subscription.h"
#include "apimsg_topicstring.h"
#include "apips_permsvc.h"
#include "apipub_messages.h"
#include "apisvsch_svcdefinition.h"
#include "apitkns_messages.h"

namespace Tarnwell {

using MessageTypes = std::tuple<
    apimsg::RecapRequest, apimsg::RecapResponse, apimsg::TopicContext, apimsg::TopicListRecap,
    apimsg::SubscriptionRequest, apimsg::SubscriptionResponse, apimsg::ResubscriptionRequest,
    apimsg::ResubscriptionResponse, apimsg::DesubscriptionRequest, apimsg::DesubscriptionResponse,
    apimsg::UnsubscriptionRequest, apimsg::UnsubscriptionResponse, apimsg::SubscriptionLost,
    apimsg::SubscriptionRebalance, apimsg::TraceSubscriptionRequest, apimsg::SyncRequest, apimsg::SyncResponse,
    apimsg::InitialPaintDataRequest, apimsg::InitialPaintDataRequestViaTallyrt, apimsg::InitialPaintDataResponse,
    apimsg::KVDBPagePrivilegeCheck, apimsg::KVDBPagePrivilegeCheckResponse, apimsg::FieldOverride,
    apimsg::RegisterSubscriptionServiceRequest, apimsg::RegisterResolveServiceRequest,
    apimsg::RegisterRequestServiceRequest, apimsg::DeregisterService, apimsg::RegisterSubscriptionServiceResponse,
    apimsg::RegisterResolveServiceResponse, apimsg::RegisterRequestServiceResponse, apimsg::SubServiceCodeStatus,
    apimsg::ServiceCodeStateIndication, apimsg::NodeStatus, apimsg::InstanceHandleNotification,
    apimsg::ProtocolAdminEvents, apimsg::TopicAvailableEvent, apimsg::TopicUnavailableEvent,
    apimsg::AvailableTopicListEvent, apimsg::AuthorizationUpdate, apimsg::AuthorizationResponseControl,
    apimsg::AuthorizationResponsePrivileges, apimsg::UserPermissioningRequest, apimsg::UserPermissioningResponse,
    apimsg::PermissioningReport, apimsg::SessionRevocation, apimsg::RequestErrorInfo, apimsg::ResolveRequest,
    apimsg::ResolveResponse, apimsg::ObjectIdResolveRequest, apimsg::ObjectIdResolveResponse,
    apimsg::KVDBResolveRequest, apimsg::KVDBResolveResponse, apimsg::KVDBResolveResponseOld, apimsg::OpenRequest,
    apimsg::OpenResponse, apimsg::RouteRequest, apimsg::RouteResponse, apimsg::Close, apimsg::PermittedEventIds,
    apimsg::ResolutionRequest, apimsg::ResolutionResponse, apimsg::ResolveAndRouteRequest,
    apimsg::ResolveAndRouteResponse, apimsg::UpdateStreams, apimsg::RegistrationRequest, apimsg::RegistrationResponse,
    apimsg::DeregistrationRequest, apimsg::DeregistrationResponse, apimsg::ServiceStateChange,
    apimsg::RerouteIndication, apimsg::LoadIndication, apimsg::IdentificationOption,
    apimsg::ServiceIdentificationOption, apimsg::ApiKeyOption, apimsg::MessageOptionFailoverInfo,
    apisvsch::ServiceDefinition, apims::Request, apims::Response, apips_permsvc::UserAdded, apips_permsvc::UserDeleted,
    apips_permsvc::PermUpdated, apips_permsvc::DetailsUpdated, apips_permsvc::AsidUpdated, apips_permsvc::Request,
    apips_permsvc::Response, apips_permsvc::Sync, apitkns::Request, apitkns::Response, apipub::RegisterServiceRequest,
    apipub::RegisterPreSubscriptionServiceRequest, apipub::RegisterServiceResponse, apipub::DeregisterService,
    apipub::CreateTopic, apipub::CreateTopicResponse, apipub::ActivateTopic, apipub::DeactivateTopic,
    apipub::DeleteTopic, apipub::Subscribe, apipub::Resubscribe, apipub::Desubscribe, apipub::RecapRequest,
    a_cfgrelaymsg::Request, a_cfgrelaymsg::Response, a_cfgrelaymsg::Configuration>;

// Different numbers make different values.
template <class T>
void fillSimple(T& value, int number) {
    if constexpr (std::is_same_v<T, bool>) {
        value = number % 2;
    } else if constexpr (std::is_floating_point_v<T>) {
        value = static_cast<T>(number) + T(0.5);
    } else if constexpr (std::is_arithmetic_v<T>) {
        value = static_cast<T>(number * 12'345'678'901);
    } else if constexpr (std::is_same_v<T, std::string>) {
        value = "<text> " + std::to_string(number);
    } else if constexpr (std::is_same_v<T, std::vector<char>>) {
        value = {'\0', static_cast<char>(number)};
    } else {
        const qent::Datetime datetime(2000 + number % 1000, 2, 28, 3, 4, 5, number % 1000);
        if constexpr (std::is_same_v<T, qent::DateTz>) value = {datetime.date(), number % 1000};
        if constexpr (std::is_same_v<T, qent::TimeTz>) value = {datetime.time(), number % 1000};
        if constexpr (std::is_same_v<T, qent::DatetimeTz>) value = {datetime, -number % 1000};
    }
}

// Gives every member a value of its own: two items to arrays, and to choices and enumerations each of theirs in turn.
class Filler {
public:
    void fill(const qenat::Type& type, void* value) {
        using enum qenat::Kind;
        const int number = ++d_number;
        switch (type.kind) {
            case SEQUENCE:
                for (const qenat::Member& member : type.members) fill(*member.type, member.get(value));
                break;
            case CHOICE: {
                const int id = nextTurn(type);
                return fill(*type.members[id].type, type.make(value, id));
            }
            case ARRAY:
                fill(*type.item, type.make(value, 0));
                [[fallthrough]];
            case NULLABLE:
                return fill(*type.item, type.make(value, 0));
            case ENUMERATION:
                type.make(value, nextTurn(type));
                break;
            case CUSTOMIZED:
                visitSimpleValue(type.item->kind, type.get(std::as_const(value)), [&]<class Base>(const Base&) {
                    Base base{};
                    fillSimple(base, number);
                    if constexpr (std::is_same_v<Base, int>) {
                        for (base = number % 2; type.assign(value, &base) != 0;) ++base;
                    } else {
                        EXPECT_EQ(type.assign(value, &base), 0);
                    }
                });
                break;
            default:
                visitSimpleValue(type.kind, value, [&](auto& simple) { fillSimple(simple, number); });
        }
    }

    // Whether every selection and enumerator of the types met has had its turn.
    bool hasMadeAll() const {
        return std::ranges::all_of(d_numTurns,
                                   [](const auto& entry) { return entry.second >= numCases(*entry.first); });
    }

private:
    static size_t numCases(const qenat::Type& type) { return type.members.size() + type.enumerators.size(); }
    int nextTurn(const qenat::Type& type) { return static_cast<int>(d_numTurns[&type]++ % numCases(type)); }

    int d_number = 0;
    std::map<const qenat::Type*, size_t> d_numTurns;
};

inline bool areEqual(const qenat::Type& type, const void* left, const void* right) {
    using enum qenat::Kind;
    if (type.state && type.state(left) != type.state(right)) return false;
    switch (type.kind) {
        case SEQUENCE:
            return std::ranges::all_of(type.members, [&](const qenat::Member& member) {
                return areEqual(*member.type, member.get(left), member.get(right));
            });
        case CHOICE: {
            const int id = type.state(left);
            return id < 0 || areEqual(*type.members[id].type, type.get(left), type.get(right));
        }
        case ARRAY:
        case NULLABLE:
            for (int i = 0; i < type.state(left); ++i) {
                if (!areEqual(*type.item, type.get(left, i), type.get(right, i))) return false;
            }
            return true;
        case ENUMERATION:
            return true;
        case CUSTOMIZED:
            return areEqual(*type.item, type.get(left), type.get(right));
        default:
            return visitSimpleValue(type.kind, left,
                                    [&]<class T>(const T& value) { return value == *static_cast<const T*>(right); });
    }
}

}  // namespace Tarnwell
