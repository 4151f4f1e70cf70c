// The keys of log attributes, so that the same thing has the same key in every line:
//
//     (LogMessage() << "Request aborted").addAttribute(LabelUtil::requestIdLabel(id))
#pragma once

#include "zrkapi_logmessage.h"

namespace Tarnwell {

struct LabelUtil {
    struct Key {
        template <class T>
        LogAttribute<const T&> operator()(const T& value) const {  // for use within the same statement
            return {name, value};
        }
        std::string_view name;
    };

    static constexpr Key sessionIdLabel{"SessionId"};
    static constexpr Key requestIdLabel{"RequestId"};
    static constexpr Key subscriptionIdLabel{"SubscriptionId"};
    static constexpr Key topicIdLabel{"TopicId"};
    static constexpr Key correlationIdLabel{"CorrelationId"};
    static constexpr Key connectionContextLabel{"ConnectionContext"};
    static constexpr Key resultCodeLabel{"ResultCode"};
    static constexpr Key platformIdLabel{"PlatformId"};
    static constexpr Key requestResultLabel{"RequestResult"};
    static constexpr Key prologMessageTypeLabel{"PrologMessageType"};
    static constexpr Key fieldIdLabel{"FieldId"};
    static constexpr Key fieldNameLabel{"FieldName"};
    static constexpr Key streamIdLabel{"StreamId"};
    static constexpr Key streamHandleLabel{"StreamHandle"};
    static constexpr Key endpointLabel{"Endpoint"};
};

}  // namespace Tarnwell
