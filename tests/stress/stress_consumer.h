// A session that requests and subscribes.
#pragma once

#include "stress_client.h"

namespace Tarnwell::stress {

// Ties the life that Client leads to one consumer session of the library. The base class calls the
// overrides, which either pass the call on to the session or begin operations in the shared
// ledger. Since creating the session needs the base's delivery mode and stage, the base must be
// constructed before d_session.
class Consumer final : public Client {
public:
    explicit Consumer(Stage* stage) : Client(stage), d_session(create<zrkapi_Session>(zrkapi_Session_create)) {}

    std::string whatIsMissing() override;  // also subscribes to topics that every server has

private:
    zrkapi_AbstractSession* abstract() const override { return zrkapi_Session_getAbstractSession(d_session); }
    int startSession(bool isAsync) override;
    void stopSession(bool isAsync) override;
    void destroySession() override;
    zrkapi_Event* nextEvent(unsigned timeoutMs) override;

    void actInOwnWay() override;
    void onCancelled(const Ticket& ticket) override;

    void request(const Ticket* predecessor);
    void subscribe(const Ticket* predecessor);
    void subscribeTo(const std::vector<int>& topics, zrkapi_Identity* identity, const Ticket* predecessor);
    void resubscribe();
    void takeSnapshots();

    zrkapi_Session* const d_session;
};

}  // namespace Tarnwell::stress
