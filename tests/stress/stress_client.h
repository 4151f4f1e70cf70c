// One life of a session, and what consumers and providers do alike. Any thread may make it act. The object stays after
// its session, to see whether anything comes then.
#pragma once

#include <array>
#include <shared_mutex>

#include "kit_session.h"
#include "stress_ledger.h"
#include "stress_network.h"

namespace Tarnwell::stress {

class Client;

// Where clients live.
class Stage {
public:
    virtual const Network& network() const = 0;
    virtual zrkapi_EventDispatcher* sharedDispatcher() const = 0;
    virtual bool isStormy() const = 0;  // else clients only answer

    virtual void actAnywhere() = 0;
    virtual void dismiss(const Client& client) = 0;  // the last thread that uses its session destroys it

protected:
    ~Stage() = default;
};

class Client {
public:
    virtual ~Client() = default;

    void start();
    void act();   // does one thing, whatever state the session is in
    void read();  // what waits in its queues, for a moment. One thread at a time.
    void destroy();

    // Once the network is quiet. Empty when nothing is left to wait for.
    virtual std::string whatIsMissing();

    const Ledger& ledger() const { return d_ledger; }
    bool hasEnded() const { return d_hasEnded; }
    bool comeToRest();  // after destroy(): whether the library has given back every copy of its ids

protected:
    using Ticket = Ledger::Ticket;

    explicit Client(Stage* stage);

    // For the constructors of consumers and providers.
    template <class Session>
    Session* create(auto createSession) {
        const auto handler = [](zrkapi_Event* event, Session*, void* self) {
            static_cast<Client*>(self)->handle(kit::Event(event));
        };
        return createSession(*makeOptions(), d_delivery == PULLED ? nullptr : +handler,
                             d_delivery == SHARED_THREADS ? d_stage.sharedDispatcher() : nullptr, this);
    }

    virtual zrkapi_AbstractSession* abstract() const = 0;
    virtual int startSession(bool isAsync) = 0;
    virtual void stopSession(bool isAsync) = 0;
    virtual void destroySession() = 0;
    virtual zrkapi_Event* nextEvent(unsigned timeoutMs) = 0;

    virtual void actInOwnWay() = 0;
    virtual void answer(const kit::Message&) {}
    virtual void onCancelled(const Ticket&) {}

    zrkapi_Service* findService(const char* name) const;  // null where it isn't open
    zrkapi_Identity* anyIdentity() const;
    zrkapi_Identity* anyOrNoIdentity() const;  // mostly none

    void authorize(int identityNumber, const std::string& user);  // or opens the service for that

    // Now and then, and one thread at a time, so that most go on while the network is away: whoever gets the lock makes
    // a call that waits for its outcome.
    std::unique_lock<std::mutex> turnToWait();

    // Makes the call with the session's queue, the client's own, or one that is destroyed right afterwards.
    void beginWithAnyQueue(Ticket ticket, const std::function<int(kit::Id*, zrkapi_EventQueue*)>& call);

    Stage& d_stage;
    Ledger d_ledger{[this] { callFromManager(); }};

private:
    enum Delivery { PULLED, OWN_THREAD, SHARED_THREADS };
    enum Existence { ALIVE, DESTROYED_BY_HANDLER, DESTROYED };

    std::unique_ptr<kit::Options> makeOptions();
    void handle(const kit::Event& event);
    void take(const kit::Event& event);
    void callFromManager();

    void end();
    void open();
    void generateToken();
    void cancel();
    void purge();

    const Delivery d_delivery;
    const int d_meanNumActs;    // of its life
    bool d_isTireless = false;  // only the program ends it
    std::array<std::shared_ptr<zrkapi_Identity>, 2> d_identities;

    std::mutex d_waitingMutex;
    std::mutex d_queueMutex;
    kit::Queue d_queue;
    std::vector<Ticket> d_queued;  // under the mutex: those that have named the queue

    std::shared_mutex d_managerMutex;
    bool d_mayManagerCall = true;  // under that mutex

    std::atomic<bool> d_isStarted = false, d_isStopped = false, d_hasEnded = false;
    std::atomic<Existence> d_existence = ALIVE;
    std::atomic<int> d_numHandlers = 0;  // that run
    std::atomic<int> d_numLateEvents = 0;
};

}  // namespace Tarnwell::stress
