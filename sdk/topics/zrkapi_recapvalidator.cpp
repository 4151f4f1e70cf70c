#include "zrkapi_recapvalidator.h"

#include <map>

#include "zrkapi_recapcorrelationidutil.h"

namespace Tarnwell {
namespace {

enum class Progress { NOT_STARTED, STARTED, COMPLETE };

// A line for the log, and a text for the application, which has the correlation id between its halves.
struct Refusal {
    const char* logText;
    const char* textBefore = "InvalidCorrelationId = ";
    const char* textAfter = " specified for recap message inside of event to be published.";
};

constexpr const char* WITHOUT_START = " without publishing a start fragment first.";
constexpr Refusal NO_POINTER{
    "Invalid CorrelationId specified, 'cid' does not contain valueType='CorrelationId::POINTER_VALUE'."};
constexpr Refusal NOT_PENDING{"The specified CorrelationId could not be found in the pending requests map."};
constexpr Refusal OTHER_TOPIC{
    "The specified CorrelationId references a different topic than the one referenced in the recap context."};
constexpr Refusal SECOND_START{"Attempted to publish multiple start fragments for:",
                               "Trying to publish multiple start fragments for CorrelationId = ", ""};
constexpr Refusal EARLY_INTERMEDIATE{
    "Attempted to publish an intermediate fragment for a CorrelationId without publishing a start fragment.",
    "Trying to publish an intermediate fragment for recap Message with CorrelationId = ", WITHOUT_START};
constexpr Refusal EARLY_END{
    "Attempted to publish an end fragment for CorrelationId without publishing a start fragment.",
    "Trying to publish an end fragment for a recap message for CorrelationId = ", WITHOUT_START};

// Null when the fragment may follow.
const Refusal* advance(Progress* progress, int fragmentType) {
    const bool isStarted = *progress == Progress::STARTED;
    switch (fragmentType) {
        case ZRKAPI_FRAGMENT_START:
            *progress = Progress::STARTED;
            return isStarted ? &SECOND_START : nullptr;
        case ZRKAPI_FRAGMENT_INTERMEDIATE:
            return isStarted ? nullptr : &EARLY_INTERMEDIATE;
        case ZRKAPI_FRAGMENT_END:
            *progress = Progress::COMPLETE;
            return isStarted ? nullptr : &EARLY_END;
        default:
            *progress = Progress::COMPLETE;
            return nullptr;
    }
}

}  // namespace

int RecapValidator::check(Requests* requests, const PublishMessageList& messages,
                          const PendingRecapRequestsMap& pending, const qutl::ObjectCategory& category) {
    const auto refuse = [&](const Refusal& refusal, const zrkapi_CorrelationId& id) {
        const std::string printed = CorrelationIdUtil::print(id);
        ZRK_LOG_TO(category, WARN) << refusal.logText << printed;
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "%s%s%s", refusal.textBefore, printed.c_str(), refusal.textAfter);
    };

    requests->resize(messages.size());
    for (size_t i = 0; i < messages.size(); ++i) {
        const auto& id = messages[i]->metadata.recapId;
        if (!id) continue;
        if (CorrelationKey(*id).valueType != ZRKAPI_CORRELATION_POINTER) return refuse(NO_POINTER, *id);
        (*requests)[i] = pending.find(RecapCorrelationIdUtil::key(*id));
        if (!(*requests)[i]) return refuse(NOT_PENDING, *id);
        (*requests)[i]->canEncode = true;
    }

    std::map<uint64_t, Progress> progressByKey;
    for (size_t i = 0; i < messages.size(); ++i) {
        RecapRequestContext* const request = (*requests)[i].get();
        if (!request) continue;
        request->canEncode &= !messages[i]->encode(0, 0).empty();
        const PublishMessageInfo::Metadata& message = messages[i]->metadata;
        const Progress before = request->isStarted ? Progress::STARTED : Progress::NOT_STARTED;
        Progress& progress = progressByKey.emplace(RecapCorrelationIdUtil::key(*message.recapId), before).first->second;
        const Refusal* const refusal = progress == Progress::COMPLETE ? &NOT_PENDING
                                       : request->topic.get() != message.topic
                                           ? &OTHER_TOPIC
                                           : advance(&progress, message.fragmentType);
        if (refusal) return refuse(*refusal, *message.recapId);
    }
    return 0;
}

void RecapValidator::settle(const Requests& requests, const PublishMessageList& messages,
                            const Publication& publication, PendingRecapRequestsMap* pending) {
    for (size_t i = 0; i < messages.size(); ++i) {
        if (!requests[i] || !publication.hasLeft(*requests[i])) continue;
        const PublishMessageInfo::Metadata& message = messages[i]->metadata;
        if (message.fragmentType == ZRKAPI_FRAGMENT_START || message.fragmentType == ZRKAPI_FRAGMENT_INTERMEDIATE) {
            requests[i]->isStarted = true;
        } else {
            pending->take(RecapCorrelationIdUtil::key(*message.recapId));
        }
    }
}

}  // namespace Tarnwell
