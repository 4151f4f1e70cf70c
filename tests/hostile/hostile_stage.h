// One life of a session, as an input of the fuzzer tells it. Its first byte chooses the kind of the servers, and
// options. The program sets its scene while they behave well; then come the input's steps, one character each:
//
//     1  2    that server sends the packet that follows, up to "~~", whatever length its header announces
//     !  @    the first or the second server drops its connection
//     .  ,    the servers answer as they should: what has come, or until nothing more comes
//     -  =    some seconds pass, or some minutes
//
// Letters are what the program does. It reads all elements of all messages, and checks that a request has at most one
// end, and that the session has one.
#pragma once

#include <zrkapi.h>

#include <set>

#include "hostile_servers.h"
#include "qenmt_testtimesource.h"
#include "zrkapi_sessionimpl.h"

namespace Tarnwell::hostile {

void require(bool condition, const char* what);  // or it is a finding

// Lives on the network's thread.
class Stage {
public:
    template <class Program>
    static int play(const uint8_t* data, size_t size) {
        if (size > 0) play([&] { return std::make_unique<Program>(data[0]); }, {data + 1, size - 1});
        return 0;
    }

    virtual ~Stage() = default;

protected:
    static constexpr const char* AUTHORIZATION = "//zrk/apiauth";

    explicit Stage(uint8_t choices);

    virtual SessionImpl& inner() = 0;
    virtual zrkapi_AbstractSession* abstract() = 0;
    virtual void start() = 0;  // these two don't wait
    virtual void stop() = 0;

    virtual void setScene() = 0;
    virtual bool act(char letter) = 0;  // false for one that means nothing
    virtual void react(zrkapi_Message*) {}

    const SessionImpl::Settings& settings() const { return d_settings; }
    Servers& servers() const { return *d_servers; }
    void behaveWell();  // until nothing more comes

    // ---- What all programs can do. Whatever the library refuses is left undone.

    zrkapi_CorrelationId* newId();
    zrkapi_CorrelationId* newRequestId();
    const zrkapi_CorrelationId& lastId() const { return d_lastId; }

    void open(const char* name);
    zrkapi_Service* findService(const char* name);
    void authorize(const char* operation, const char* token = nullptr);
    zrkapi_Identity* identity() const { return d_identity.get(); }  // the last one

private:
    class Gate;

    static void play(const std::function<std::unique_ptr<Stage>()>& makeProgram, std::span<const uint8_t> steps);
    void begin();
    bool step(std::string_view* steps);
    bool actAsAnyProgram(char letter);
    void end();

    void settle();
    void readEvents();
    void read(zrkapi_Message* message, int eventType);

    const std::shared_ptr<Servers> d_servers;
    const std::shared_ptr<qenmt::TimerEventScheduler> d_scheduler = std::make_shared<qenmt::TimerEventScheduler>();
    qenmt::TestTimeSource d_time{d_scheduler->dispatcher()};
    SessionImpl::Settings d_settings;
    std::shared_ptr<Gate> d_gate;  // of the session's internal dispatcher

    std::shared_ptr<zrkapi_Identity> d_identity;
    zrkapi_CorrelationId d_lastId{};
    uint64_t d_lastCancelled = 0;
    std::set<uint64_t> d_requests, d_endedRequests;
    bool d_isTerminated = false;
};

}  // namespace Tarnwell::hostile
