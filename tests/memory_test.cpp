// Memory may run out at any moment: a call then fails with its code, or its operation with an event. The next call
// works, and the session ends as ever.
#include <climits>

#include "kit_all.h"
#include "qor_testfailingnew.h"

namespace Tarnwell::kit {
namespace {

// Thread sanitizer and emulator have too much to do with memory themselves.
bool canFail() {
#ifdef __SANITIZE_THREAD__
    return false;
#else
    return !getenv("EMULATOR");
#endif
}

// One of a call's allocations fails: the first, then the second and so on, until the call needs no more.
//
//     for (Shortage shortage; shortage.goesOn();) {
//         const int code = shortage.during([&] { return zrkapi_Session_start(session); });
//         ...
//     }
class Shortage {
public:
    // By hand, EVERY_ALLOCATION=1 tries those that the step leaves out.
    explicit Shortage(int step = 1) : d_step(getenv("EVERY_ALLOCATION") ? 1 : step) {}

    bool goesOn() const { return d_hasStruck && !testing::Test::HasFailure(); }

    template <class Call>
    auto during(Call call) {
        const qor::FailingNew failing(canFail() ? d_number : INT_MAX);
        const auto result = call();
        d_hasStruck = failing.hasFailed();
        d_number += d_step;
        return result;
    }

private:
    const int d_step;
    int d_number = 1;
    bool d_hasStruck = true;
};

int stopSession(zrkapi_Session* session) { return zrkapi_Session_stop(session); }
int stopSession(zrkapi_ProviderSession* session) { return zrkapi_ProviderSession_stop(session); }

// Sessions of both kinds, whose events are read or handled.
template <class Kind>
class SessionsWithoutMemory : public testing::Test {
protected:
    SessionsWithoutMemory() { Kind(Options(server.port())).start(); }  // the first makes more than its own

    template <class Use>
    void forEachShortage(Use use) {
        for (const Mode mode : {PULLED, HANDLED}) {
            for (Shortage shortage; shortage.goesOn();) {
                Kind session(Options(server.port()), mode);
                use(session, shortage);
            }
        }
    }

    Server server;
};
using Kinds = testing::Types<Session, Publisher>;
TYPED_TEST_SUITE(SessionsWithoutMemory, Kinds);

TYPED_TEST(SessionsWithoutMemory, stop) {
    this->forEachShortage([](auto& session, Shortage& shortage) {
        session.start();
        if (shortage.during([&] { return stopSession(session); }) != 0) {
            EXPECT_OK(stopSession(session));
        }
        session.await("SessionTerminated");
    });
}

TYPED_TEST(SessionsWithoutMemory, areDestroyed) {
    for (const bool isStopped : {false, true}) {
        this->forEachShortage([&](auto& session, Shortage& shortage) {
            session.start();
            if (isStopped) {
                EXPECT_OK(stopSession(session));
            }
            shortage.during([&] { return session.destroy(), 0; });
        });
    }
}

TEST(EventQueuesWithoutMemory, areDestroyed) {
    for (Shortage shortage; shortage.goesOn();) {
        zrkapi_EventQueue* const queue = zrkapi_EventQueue_create();
        EXPECT_OK(shortage.during([&] { return zrkapi_EventQueue_purge(queue), zrkapi_EventQueue_destroy(queue); }));
    }
}

}  // namespace
}  // namespace Tarnwell::kit
