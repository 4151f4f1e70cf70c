#include "zrkapi_sessionimpl.h"

#include <gmock/gmock.h>
#include <sys/wait.h>

#include <thread>

#include "qormt_latch.h"
#include "zrkapi_testnetwork.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using Texts = std::vector<std::string>;

Texts describe(zrkapi_Event* event) {
    Texts texts;
    const auto messages = static_cast<EventImpl*>(event)->createMessageIterator();
    while (zrkapi_Message* const message = messages->next())
        texts.push_back(printed(zrkapi_Message_print, message, 0, -1));
    return texts;
}

enum Mode { READING, HANDLER };

// An application with a session, which reads the events or has a handler.
class Application {
public:
    Application(Mode mode, std::string script, const SessionParametersImpl& options = {})
        : network(std::make_shared<TestNetwork>(std::move(script))), d_mode(mode) {
        SessionImpl::Settings settings{options, network};
        if (mode == HANDLER) {
            settings.eventHandler = [this](const Ref<EventImpl>& event, SessionImpl*) {
                note(event.get());
                if (onEvent) onEvent();
            };
        }
        d_session = make<SessionImpl>(settings);
    }
    ~Application() { destroy(); }

    SessionImpl* session() { return d_session.get(); }
    void destroy() { zrkapi_Session_destroy(d_session.detach()); }

    // The names of the messages so far, from this one on when there is one to wait for.
    Texts names(const std::string& awaited = "") {
        while (d_mode == READING) {
            zrkapi_Event* event = nullptr;
            if (awaited.empty() || isNoted(awaited)) {
                if (zrkapi_Session_tryNextEvent(session(), &event) != 0) break;
            } else {
                EXPECT_EQ(zrkapi_Session_nextEvent(session(), &event, 0), 0);
            }
            note(event);
            zrkapi_Event_release(event);
        }
        qormt::LockGuard guard(d_mutex);
        while (!awaited.empty() && !std::count(d_names.begin(), d_names.end(), awaited)) d_noted.wait(d_mutex);
        return std::exchange(d_names, {});
    }

    const std::shared_ptr<TestNetwork> network;
    std::function<void()> onEvent;

private:
    bool isNoted(const std::string& name) {
        qormt::LockGuard guard(d_mutex);
        return std::count(d_names.begin(), d_names.end(), name) > 0;
    }
    void note(zrkapi_Event* event) {
        for (const std::string& text : describe(event)) {
            qormt::LockGuard guard(d_mutex);
            d_names.push_back(text.substr(0, text.find(' ')));
        }
        d_noted.broadcast();
    }

    const Mode d_mode;
    Ref<SessionImpl> d_session;
    qormt::Mutex d_mutex;
    qormt::Condition d_noted;
    Texts d_names GUARDED_BY(d_mutex);
};

SessionParametersImpl restarting(int numStartAttempts, int reconnectionInterval = 1) {
    SessionParametersImpl options;
    options.autoRestartOnDisconnection = true;
    options.numStartAttempts = numStartAttempts;
    options.reconnectionInterval = reconnectionInterval;
    return options;
}

constexpr Mode MODES[] = {READING, HANDLER};
const char* const NOT_IDLE = "Session is starting or started";

}  // namespace

TEST(SessionImpl, startsAndStops) {
    const struct {
        const char* script;
        SessionParametersImpl options;
        int result;
        Texts started, stopped;
    } cases[] = {
        {"C", {}, 0, {"SessionConnectionUp", "SessionStarted"}, {"SessionConnectionDown", "SessionTerminated"}},
        {"F", {}, 9, {"SessionStartupFailure"}, {}},
        {"F", restarting(2), 9, {"SessionStartupFailure"}, {}},
        {"FFC",
         restarting(3),
         0,
         {"SessionConnectionUp", "SessionStarted"},
         {"SessionConnectionDown", "SessionTerminated"}},
    };
    for (const Mode mode : MODES) {
        for (const bool isAsync : {false, true}) {
            for (const auto& c : cases) {
                Application application(mode, c.script, c.options);
                zrkapi_Session* const session = application.session();
                const int rc = isAsync ? zrkapi_Session_startAsync(session) : zrkapi_Session_start(session);
                EXPECT_EQ(rc, isAsync ? 0 : c.result);
                EXPECT_TRUE(rc == 0 || failsWith(rc, c.result, "Connection failed"));
                EXPECT_EQ(application.names(c.started.back()), c.started) << c.script << mode << isAsync;
                EXPECT_TRUE(failsWith(zrkapi_Session_start(session), ZRKAPI_ERROR_ILLEGAL_STATE, NOT_IDLE));
                EXPECT_EQ(isAsync ? zrkapi_Session_stopAsync(session) : zrkapi_Session_stop(session), 0);
                EXPECT_EQ(application.names(c.stopped.empty() ? "" : c.stopped.back()), c.stopped) << c.script;
            }
        }
    }
}

TEST(SessionImpl, canBeStoppedWithoutAStart) {
    for (const Mode mode : MODES) {
        Application application(mode, "C");
        EXPECT_EQ(zrkapi_Session_stop(application.session()), 0);
        EXPECT_TRUE(failsWith(zrkapi_Session_start(application.session()), ZRKAPI_ERROR_ILLEGAL_STATE, NOT_IDLE));
        EXPECT_EQ(zrkapi_Session_stop(application.session()), 0);
        EXPECT_THAT(application.names(), IsEmpty());
        zrkapi_Event* event = nullptr;
        EXPECT_EQ(zrkapi_Session_nextEvent(application.session(), &event, 0), ZRKAPI_ERROR_ILLEGAL_STATE);
    }
}

TEST(SessionImpl, canBeStartedAgainWhenSomethingWasMissing) {
    const auto network = std::make_shared<TestNetwork>("C");
    const Ref<EventDispatcherImpl> dispatcher = make<EventDispatcherImpl>(1);
    const Ref<SessionImpl> session =
        make<SessionImpl>(SessionImpl::Settings{{}, network, [](const Ref<EventImpl>&, SessionImpl*) {}, dispatcher});
    for (const bool isAsync : {false, true}) {
        EXPECT_TRUE(failsWith(session->start(isAsync), ZRKAPI_ERROR_ILLEGAL_STATE, "Dispatcher has not been started"));
    }
    ASSERT_EQ(dispatcher->start(), 0);
    EXPECT_EQ(session->start(false), 0);
}

TEST(SessionImpl, livesThroughALostConnectionOrEnds) {
    for (const Mode mode : MODES) {
        Application restarted(mode, "C", restarting(1));
        ASSERT_EQ(zrkapi_Session_start(restarted.session()), 0);
        restarted.names("SessionStarted");
        restarted.network->lose();
        EXPECT_THAT(restarted.names("SessionConnectionUp"),
                    ElementsAre("SessionConnectionDown", "SessionConnectionUp"));

        Application ended(mode, "C");
        ASSERT_EQ(zrkapi_Session_start(ended.session()), 0);
        ended.names("SessionStarted");
        ended.network->lose();
        EXPECT_THAT(ended.names("SessionTerminated"), ElementsAre("SessionConnectionDown", "SessionTerminated"));
        EXPECT_TRUE(failsWith(zrkapi_Session_openService(ended.session(), "//zrk/refdata"), ZRKAPI_ERROR_ILLEGAL_STATE,
                              "Session Not Started"));
    }
}

TEST(SessionImpl, failsWhenItsConnectionIsLostWhileTheOutcomeWaitsForItsTurn) {
    for (const Mode mode : MODES) {
        Application application(mode, "C");
        qormt::Latch isLost(1);
        ASSERT_EQ(application.session()->context().internalDispatcher->enqueueJob([&] { isLost.wait(); }), 0);
        ASSERT_EQ(zrkapi_Session_startAsync(application.session()), 0);
        application.network->lose();
        application.network->settle();
        isLost.arrive();
        EXPECT_THAT(application.names("SessionStartupFailure"),
                    ElementsAre("SessionConnectionUp", "SessionConnectionDown", "SessionStartupFailure"));
    }
}

TEST(SessionImpl, letsGoOfAThreadThatWaitsForTheStart) {
    const struct {
        const char* script;
        int result;
    } cases[] = {{"S", 10}, {"F", PlatformController::STOPPED}};  // while it connects, and before its next attempt
    for (const Mode mode : MODES) {
        for (const auto& c : cases) {
            Application application(mode, c.script, restarting(5, 60'000));
            SessionImpl* const session = application.session();
            std::thread starting([&] { EXPECT_EQ(zrkapi_Session_start(session), c.result) << c.script; });
            application.network->waitForAttempt();
            application.network->settle();
            application.destroy();
            starting.join();
        }
    }
}

TEST(SessionImpl, waitsForItsOutputButNotForEver) {
    SessionParametersImpl options;
    options.flushPublishedEventsTimeout = 30;
    Application application(READING, "C", options);
    SessionImpl& session = *application.session();
    ASSERT_EQ(session.start(false), 0);
    EXPECT_TRUE(session.flushPublishedEvents(0));

    application.network->holdBack(1);
    EXPECT_FALSE(session.flushPublishedEvents(0));
    std::thread writing([&] { application.network->holdBack(0); });
    EXPECT_TRUE(session.flushPublishedEvents(UINT_MAX));
    writing.join();

    application.network->holdBack(1);
    const auto start = std::chrono::steady_clock::now();
    session.stop(false);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(30));
}

TEST(SessionImpl, alsoFlushesWhatComesBackFromALostConnection) {
    const auto network = std::make_shared<TestNetwork>("C");
    SessionImpl::Settings settings{{}, network};
    bool stays = false;
    settings.departureHook = [&] {
        return [&, number = 0]() mutable {
            ++number;
            network->holdBack(stays ? number > 2 : number == 1);
            return number != 2;
        };
    };
    const Ref<SessionImpl> session = make<SessionImpl>(settings);
    ASSERT_EQ(session->start(false), 0);
    EXPECT_TRUE(session->flushPublishedEvents(30'000));
    stays = true;
    EXPECT_FALSE(session->flushPublishedEvents(30));
    stays = false;
}

TEST(SessionImpl, knowsWhatItsEndLeavesUnsentBeforeThatIsTold) {
    const auto network = std::make_shared<TestNetwork>("C");
    SessionImpl::Settings settings{{}, network};
    Ref<SessionImpl> session;
    settings.departureHook = [&] { return [&] { return session->state() != SessionImpl::STARTED; }; };
    session = make<SessionImpl>(settings);
    ASSERT_EQ(session->start(false), 0);
    network->lose();
    network->settle();
    EXPECT_EQ(session->numDiscards(), 1);
}

TEST(SessionImpl, warnsWhenAProviderDiscardsWhatItHasPublished) {
    static std::atomic<int> numWarnings;
    const auto count = [](uint64_t, int, zrkapi_Datetime, const char*, const char* text) {
        numWarnings += std::string_view(text).ends_with("SYNC stop: pending published events discarded.");
    };
    zrkapi_Logging_registerCallback(count, ZRKAPI_LOGGING_WARN);
    const struct {
        PlatformProxyConfig::SessionKind kind;
        int numBytesHeldBack;
        bool isAsync;
        int numWarnings;
    } cases[] = {{PlatformProxyConfig::PROVIDER, 1, false, 1},
                 {PlatformProxyConfig::PROVIDER, 0, false, 0},
                 {PlatformProxyConfig::PROVIDER, 1, true, 0},
                 {PlatformProxyConfig::CONSUMER, 1, false, 0}};
    for (const auto& c : cases) {
        const auto network = std::make_shared<TestNetwork>("C");
        SessionImpl::Settings settings{{}, network};
        settings.options.flushPublishedEventsTimeout = 30;
        settings.kind = c.kind;
        std::promise<void> stopped;
        settings.eventHandler = [&](const Ref<EventImpl>&, SessionImpl* session) {
            if (session->state() != SessionImpl::STARTED) return;
            network->holdBack(c.numBytesHeldBack);
            session->stop(c.isAsync);
            stopped.set_value();
        };
        numWarnings = 0;
        const Ref<SessionImpl> session = make<SessionImpl>(settings);
        ASSERT_EQ(session->start(true), 0);
        stopped.get_future().wait();
        EXPECT_EQ(numWarnings, c.numWarnings);
    }
    zrkapi_Logging_registerCallback(nullptr, ZRKAPI_LOGGING_OFF);
}

// Whenever the stop comes, and whatever the network does: whoever waits is let go, and a start that was accepted has
// exactly one last event.
TEST(SessionImpl, endsOnceWheneverItIsStopped) {
    for (int round = 0; round < 200; ++round) {
        const char* const scripts[] = {"C", "S", "F", "FS", "FC"};
        const char* const script = scripts[round % 5];
        const Mode mode = MODES[round / 5 % 2];
        const bool isAsync = round / 10 % 2;
        Application application(mode, script, round / 20 % 2 ? restarting(5, 60'000) : SessionParametersImpl());
        std::atomic<int> numReady{0};
        int result = 0;
        const auto meet = [&] {
            for (++numReady; numReady < 2;) std::this_thread::yield();
        };
        std::thread starting([&] {
            meet();
            result = application.session()->start(isAsync);
        });
        meet();
        if (round % 3 > 0) std::this_thread::yield();
        if (round % 7 == 0) application.network->lose();
        EXPECT_EQ(zrkapi_Session_stop(application.session()), 0);
        starting.join();
        Texts names = application.names();
        const auto numLastEvents = std::count(names.begin(), names.end(), "SessionStartupFailure") +
                                   std::count(names.begin(), names.end(), "SessionTerminated");
        EXPECT_EQ(numLastEvents, result == ZRKAPI_ERROR_ILLEGAL_STATE ? 0 : 1) << script << mode << isAsync << result;
    }
}

TEST(SessionImpl, letsItsHandlerCallItWhileItIsDestroyed) {
    Application application(HANDLER, "C");
    zrkapi_Session* const session = application.session();
    const zrkapi_CorrelationId id{0, ZRKAPI_CORRELATION_INT, 0, 0, {}};
    application.onEvent = [&] {
        (void)zrkapi_Session_cancel(session, &id, 1, nullptr, 0);
        EXPECT_EQ(zrkapi_Session_stopAsync(session), 0);
    };
    EXPECT_EQ(zrkapi_Session_startAsync(session), 0);
    application.destroy();
}

TEST(SessionImpl, endsTheLoopsThatReadItsEvents) {
    Application application(READING, "C");
    zrkapi_Session* const session = application.session();
    zrkapi_Event* event = nullptr;
    std::atomic<int> numEvents{0};
    {
        const auto read = [&] {
            for (zrkapi_Event* next = nullptr; zrkapi_Session_nextEvent(session, &next, 0) == 0; ++numEvents) {
                zrkapi_Event_release(next);
            }
        };
        const std::jthread readers[] = {std::jthread(read), std::jthread(read)};
        EXPECT_EQ(zrkapi_Session_start(session), 0);
        EXPECT_EQ(zrkapi_Session_stop(session), 0);
    }
    EXPECT_EQ(numEvents, 4);
    EXPECT_EQ(zrkapi_Session_nextEvent(session, &event, 1), 0);
    EXPECT_EQ(zrkapi_Event_eventType(event), ZRKAPI_EVENTTYPE_TIMEOUT);
    zrkapi_Event_release(event);
    EXPECT_TRUE(
        failsWith(zrkapi_Session_nextEvent(session, &event, 0), ZRKAPI_ERROR_ILLEGAL_STATE, "Session has ended"));
    EXPECT_EQ(event, nullptr);
}

TEST(SessionImpl, letsGoOfThreadsThatWaitForEventsWhenItIsDestroyed) {
    Application application(READING, "C");
    const Ref<SessionImpl> session(application.session());  // for readers that begin late
    ASSERT_EQ(session->start(false), 0);
    std::atomic<int> numEvents{0};
    const auto read = [&](unsigned timeoutMs) {
        zrkapi_Event* event = nullptr;
        int rc = 0;
        for (; (rc = zrkapi_Session_nextEvent(session.get(), &event, timeoutMs)) == 0; ++numEvents) {
            zrkapi_Event_release(event);
        }
        EXPECT_TRUE(failsWith(rc, ZRKAPI_ERROR_ILLEGAL_STATE, "Session has ended"));
    };
    std::thread readers[] = {std::thread(read, 0), std::thread(read, 3'600'000)};
    application.destroy();
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(numEvents, 4);
}

TEST(SessionImpl, stopsWithoutWaitingInItsOwnHandler) {
    SessionParametersImpl options;
    options.flushPublishedEventsTimeout = INT_MAX;
    Application application(HANDLER, "C", options);
    application.network->holdBack(1);
    zrkapi_Session* const session = application.session();
    application.onEvent = [&] {
        if (application.session()->state() != SessionImpl::STARTED) return;
        EXPECT_EQ(zrkapi_Session_stop(session), ZRKAPI_ERROR_ILLEGAL_STATE);
    };
    ASSERT_EQ(zrkapi_Session_startAsync(session), 0);
    EXPECT_THAT(application.names("SessionTerminated"), testing::Contains("SessionConnectionDown"));
    EXPECT_EQ(zrkapi_Session_stop(session), 0);
}

TEST(SessionImpl, goesAfterTheHandlerThatHasDestroyedIt) {
    for (const char* script : {"C", "F"}) {
        const auto network = std::make_shared<TestNetwork>(script);
        std::promise<void> isGone;
        int numEvents = 0;
        {
            const std::shared_ptr<void> witness(nullptr, [&](void*) { isGone.set_value(); });
            const auto destroy = [&, witness](const Ref<EventImpl>&, SessionImpl* session) {
                ++numEvents;
                zrkapi_Session_destroy(session);
            };
            ASSERT_EQ(
                zrkapi_Session_startAsync(make<SessionImpl>(SessionImpl::Settings{{}, network, destroy}).detach()), 0);
        }
        isGone.get_future().wait();
        EXPECT_EQ(numEvents, 1) << script;
    }
}

TEST(SessionImpl, isLeftAloneByAForkedChild) {
    Application application(HANDLER, "C");
    ASSERT_EQ(zrkapi_Session_start(application.session()), 0);
    const pid_t child = fork();
    if (child == 0) {
        const int rc = zrkapi_Session_stop(application.session());
        application.destroy();
        _exit(rc);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(application.session()->state(), SessionImpl::STARTED);
}

TEST(SessionImpl, hasNoServiceAndNothingToCancelAtFirst) {
    Application application(READING, "C");
    zrkapi_Session* const session = application.session();
    ASSERT_EQ(zrkapi_Session_start(session), 0);
    zrkapi_Service* service = nullptr;
    EXPECT_TRUE(failsWith(zrkapi_Session_getService(session, &service, "//zrk/refdata"), ZRKAPI_ERROR_SERVICE_NOT_FOUND,
                          "Service '//zrk/refdata' not found."));
    const zrkapi_CorrelationId id{0, ZRKAPI_CORRELATION_INT, 0, 0, {}};
    EXPECT_EQ(zrkapi_Session_cancel(session, &id, 1, nullptr, 0), 0);
}

TEST(SessionImpl, cancelsRunsOfIdsWithTheirOwners) {
    Application application(READING, "C");
    SessionImpl& session = *application.session();
    ASSERT_EQ(session.start(false), 0);
    std::string calls;
    const auto makeOwner = [&](char name) {
        return std::make_shared<Canceller>([&, name](std::span<const OwnedCorrelationId> ids) {
            calls += name;
            for (const zrkapi_CorrelationId id : ids) calls += std::to_string(id.value.intValue);
        });
    };
    const auto a = makeOwner('a'), b = makeOwner('b');
    std::vector<zrkapi_CorrelationId> ids;
    for (const char owner : std::string("aa-abaR")) {  // not in use; refused
        ids.push_back({0, ZRKAPI_CORRELATION_INT, 0, 0, {.intValue = ids.size()}});
        if (owner == '-') continue;
        const int rc = owner == 'R' ? 6 : 0;
        EXPECT_EQ(session.operations().begin(ids.back(), owner == 'b' ? b : a, [&] { return rc; }), rc);
    }
    EXPECT_EQ(session.operations().begin(ids[0], b, [] { return 0; }), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID);
    EXPECT_EQ(zrkapi_Session_cancel(&session, ids.data(), ids.size(), nullptr, 0), 0);
    EXPECT_EQ(calls, "a013b4a5");
    EXPECT_EQ(session.context().correlationRegistry->size(), 0u);
}

TEST(SessionImpl, keepsNoIdWhoseOperationThrowsButOneWhoseCancelDoes) {
    Application application(READING, "C");
    SessionImpl& session = *application.session();
    ASSERT_EQ(session.start(false), 0);
    bool throws = true;
    const auto canceller = std::make_shared<Canceller>([&](std::span<const OwnedCorrelationId>) {
        if (std::exchange(throws, false)) throw std::bad_alloc();
    });
    const zrkapi_CorrelationId id{0, ZRKAPI_CORRELATION_INT, 0, 0, {.intValue = 1}};
    EXPECT_THROW((void)session.operations().begin(id, canceller, []() -> int { throw std::bad_alloc(); }),
                 std::bad_alloc);
    EXPECT_EQ(session.operations().begin(id, canceller, [] { return 0; }), 0);
    for (const int rc : {int{ZRKAPI_ERROR_INTERNAL_ERROR}, 0}) {
        EXPECT_EQ(session.context().correlationRegistry->size(), 1u);
        EXPECT_EQ(zrkapi_Session_cancel(&session, &id, 1, nullptr, 0), rc);
    }
    EXPECT_EQ(session.context().correlationRegistry->size(), 0u);
}

TEST(SessionImpl, tellsTheNetworkWhatItIs) {
    SessionParametersImpl options;
    options.serverAddresses = {{"a", 1}, {"b", 2}};
    EXPECT_EQ(Application(READING, "C", options).network->config.features,
              "FUNCTION: CONSUME\r\nAPIVANT_SUPPORTED:1\r\n");
    options.keepAliveEnabled = false;
    options.clientMode = 1;
    const Application application(READING, "C", options);
    EXPECT_EQ(application.network->config.features,
              "FUNCTION: CONSUME\r\nAPIVANT_SUPPORTED: 1\r\nDisableKeepAlive: 1\r\n");
    EXPECT_THAT(application.network->config.options.serverAddresses, ElementsAre(ServerAddress{"a", 1}));
}

// The variable is read once, so each case has a process of its own.
TEST(SessionImpl, givesUpOnSilentServersAsSoonAsTheEnvironmentSays) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto printKeepAlive = [](const char* seconds) {
        setenv("ZRKAPI_DEAD_PEER_TIMEOUT", seconds, 1);
        const PlatformProxyConfig config = Application(READING, "C").network->config;
        std::cerr << '<' << config.heartbeats.recvIntervalSecs << ' ' << config.options.defaultKeepAliveInactivityTime
                  << ' ' << config.options.defaultKeepAliveResponseTimeout << '>';
        _exit(0);
    };
    const std::pair<const char*, const char*> cases[] = {
        {" 4s", "<4 4000 1000>"}, {"9000000", "<9000000 20000 5000>"}, {"-5", "<0 20000 5000>"}};
    for (const auto& [seconds, expected] : cases) {
        EXPECT_EXIT(printKeepAlive(seconds), testing::ExitedWithCode(0), expected);
    }
}

TEST(SessionImpl, takesWhatAnOuterSessionGivesIt) {
    const auto network = std::make_shared<TestNetwork>("C");
    int numLost = 0;
    SessionImpl::Settings settings{{}, network};
    settings.kind = PlatformProxyConfig::PROVIDER;
    settings.features = "FUNCTION: PUBLISH\r\n";
    settings.keepAliveSendIntervalSecs = 30;
    settings.hooks.connectionDownHook = [&](const ConnectionContext&) { ++numLost; };
    settings.timerScheduler = std::make_shared<qenmt::TimerEventScheduler>();
    {
        const Ref<SessionImpl> session = make<SessionImpl>(settings);
        EXPECT_TRUE(session->operations().requestTemplatesSupported());
        ASSERT_EQ(session->start(false), 0);
        network->lose();
        network->settle();
        EXPECT_EQ(session->state(), SessionImpl::STOPPED);
        EXPECT_EQ(settings.timerScheduler->numEvents(), 1);  // nobody has started it
    }
    EXPECT_EQ(settings.timerScheduler->numEvents(), 0);
    EXPECT_EQ(numLost, 1);
    EXPECT_EQ(network->config.sessionKind, PlatformProxyConfig::PROVIDER);
    EXPECT_EQ(network->config.features, settings.features);
    EXPECT_EQ(network->config.heartbeats.sendIntervalSecs, 30);
    EXPECT_EQ(SessionImpl::nextSessionId(), network->config.sessionId + 1);
}

TEST(SessionStatusEvents, haveTheirFields) {
    const auto network = std::make_shared<TestNetwork>("C");
    PlatformProxyConfig config;
    config.options.serverAddresses = {{"a", 1}, {"b", 2}};
    const auto proxy = network->create(config);
    const qutl::CategoryHolder category;
    const SessionStatusEvents events(std::make_shared<AdminServiceHolder>(), proxy, category);
    ASSERT_EQ(proxy->start(), 0);
    const auto connect = [&](int platformId) {
        ConnectionContext connected = NO_CONNECTION;
        qormt::Latch isConnected(1);
        const auto onEvent = [&](PlatformProxy::EventType type, int, const ConnectionContext& context) {
            if (type != PlatformTransport::CONNECTED) return;
            connected = context;
            isConnected.arrive();
        };
        EXPECT_EQ(proxy->startPlatform(platformId, onEvent, {}), 0);
        isConnected.wait();
        return connected;
    };

    EXPECT_THAT(describe(events.sessionStarted().get()),
                ElementsAre("SessionStarted = { initialEndpoints[] = { initialEndpoints = { address = \"a:1\" } "
                            "initialEndpoints = { address = \"b:2\" } } }"));
    EXPECT_THAT(describe(events.sessionTerminated().get()), ElementsAre("SessionTerminated = { }"));
    EXPECT_THAT(describe(events.sessionStartupFailure(5, "Connection failed").get()),
                ElementsAre("SessionStartupFailure = { reason = { source = \"Session\" category = \"IO_ERROR\" "
                            "errorCode = 5 description = \"Connection failed\" } }"));
    EXPECT_THAT(describe(events.sessionStartupFailure(-1'000'000, "Connection failed").get()),
                ElementsAre(testing::HasSubstr("category = \"CANCELED\"")));
    EXPECT_THAT(describe(events.connectionUp(connect(0)).get()),
                ElementsAre("SessionConnectionUp = { server = \"a:1\" encryptionStatus = \"Clear\" }"));
    network->properties["CLUSTER_INSTANCE_ID"] = "one";
    network->encryption = {2, "TLS"};
    const ConnectionContext context = connect(1);
    EXPECT_THAT(describe(events.connectionUp(context).get()),
                ElementsAre("SessionConnectionUp = { server = \"b:2\" serverId = \"one\" encryptionStatus = "
                            "\"Encrypted\" encryptionCipher = \"TLS\" }"));
    EXPECT_THAT(describe(events.connectionDown(context).get()),
                ElementsAre("SessionConnectionDown = { server = \"b:2\" serverId = \"one\" }"));
    network->encryption = {3, "TLS"};
    EXPECT_THAT(describe(events.connectionUp(context).get()),
                ElementsAre(testing::EndsWith("encryptionStatus = \"Unknown\" }")));

    const auto print = [](const Ref<MessageImpl>& message) {
        return printed(zrkapi_Message_print, message.get(), 0, -1);
    };
    EXPECT_EQ(print(events.slowConsumerWarning()), "SlowConsumerWarning = { }");
    EXPECT_EQ(print(events.slowConsumerWarningCleared(0)), "SlowConsumerWarningCleared = { }");
    EXPECT_EQ(print(events.slowConsumerWarningCleared(5)), "SlowConsumerWarningCleared = { eventsDropped = 5 }");
}
