// One call that resolves or creates the topics of a list: the outcome of each topic, and what the application is told
// when all have one. Each topic ends exactly once, whatever is said of it afterwards.
#pragma once

#include <functional>
#include <span>

#include "zrkapi_subscribermanager.h"
#include "zrkapi_topiclistimpl.h"

namespace Tarnwell {

// Used under the topic manager's mutex, and destroyed without it.
class TopicCreationCall {
public:
    struct Settings {
        bool registerServices = false;      // those that the session doesn't know
        bool createResolvedTopics = false;  // else they are only resolved
        bool reportCreation = false;        // the entries tell of the creation, not of the resolution
        Ref<UserHandleImpl> identity = nullptr;
    };

    // The topic manager's.
    struct Tools {
        const ProviderContext& context;
        const qutl::ObjectCategory& category;
        const TopicMessages& messages;
        SubscriberManager& subscriberManager;
    };

    struct TopicInfo {
        std::string topicString;
        OwnedCorrelationId id;
        std::optional<int64_t> topicId = {};  // of the message that the entry was added from
        Ref<ServiceImpl> service = nullptr;

        int status = ZRKAPI_RESOLUTIONSTATUS_PENDING;
        std::string resolvedString = {};
        Ref<MessageImpl> resolutionMessage = nullptr;  // null where its entry was written with its failure
    };

    // Locks the list and enters its ids in the session's registry; or a code and the last error, and does neither.
    [[nodiscard]] static int begin(std::shared_ptr<TopicCreationCall>* call, const Tools& tools,
                                   const Ref<TopicListImpl>& list, const Settings& settings);
    // Undoes that, while no topic has an outcome.
    void abandon();

    TopicCreationCall(const Tools& tools, Ref<TopicListImpl> list, Settings settings);
    ~TopicCreationCall();  // runs the completion

    // For a topic that is pending. After a success it is resolved, to itself where no string is given; after a failure
    // it has the status.
    void completeTopic(size_t position, const DetailedResult& result, int failure = ZRKAPI_RESOLUTIONSTATUS_BAD_TOPIC,
                       const std::string* resolvedString = nullptr);
    // For those of these topics that are pending. The application learns of it at once.
    void failTopics(std::span<const size_t> positions, const DetailedResult& result, int failure);

    bool isFinished() const { return d_numDone == topics.size(); }

    const Settings settings;
    std::vector<TopicInfo> topics;  // in the order of the list
    std::function<void()> completion;

private:
    void topicsDone(size_t count);
    void finish();
    void createTopic(size_t position);
    bool topicExists(const TopicInfo& topic) const;
    Ref<MessageImpl> createFailure(const TopicInfo& topic, const DetailedResult* reason) const;
    void writeEntry(size_t position, int status, Ref<MessageImpl> message);

    const Tools d_tools;
    const Ref<TopicListImpl> d_list;
    size_t d_numDone = 0;
    size_t d_numWritten = 0;
};

}  // namespace Tarnwell
