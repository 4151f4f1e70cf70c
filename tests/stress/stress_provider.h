// A session that registers "//zrk/quotes", publishes on its topics, and answers for it. It also contributes to
// "//zrk/contrib", which takes only those whom an identity vouches for.
#pragma once

#include "kit_publishing.h"
#include "stress_client.h"

namespace Tarnwell::stress {

class Provider final : public Client {
public:
    explicit Provider(Stage* stage);

    std::string whatIsMissing() override;  // also offers every topic, publishes on it and contributes

private:
    struct Feed {
        std::mutex mutex;  // held while a tick is published, so that ticks leave in the order of their numbers
        kit::Topic topic;
        int stream = nextStream();  // in its stamps: another one after each deletion
        int64_t sequence = 0;
    };
    enum { QUOTE = NUM_PROVIDED_TOPICS, HINT, NUM_FEEDS };  // those that contribute, with an answer and without
    static int nextStream();

    zrkapi_AbstractSession* abstract() const override { return zrkapi_ProviderSession_getAbstractSession(d_session); }
    int startSession(bool isAsync) override;
    void stopSession(bool isAsync) override;
    void destroySession() override;
    zrkapi_Event* nextEvent(unsigned timeoutMs) override;

    void actInOwnWay() override;
    void answer(const kit::Message& message) override;

    void registerService(const char* name, bool isAsync, zrkapi_Identity* identity);
    void createTopic(int number, bool isAsync);
    void keepTopic(zrkapi_Message* created);
    void deleteTopic(int number);
    void publish(int number, bool isRecap = false, const zrkapi_CorrelationId* recapId = nullptr);
    bool contribute(int number);  // whether it is taken
    bool flush(int timeoutMs);
    void respond(const kit::Message& request);

    std::array<Feed, NUM_FEEDS> d_feeds;
    bool d_isAtRest = false;  // it has heard all of the storm
    zrkapi_ProviderSession* const d_session;
};

}  // namespace Tarnwell::stress
