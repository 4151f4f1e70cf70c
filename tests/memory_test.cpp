// Memory may run out at any moment: a call then fails with its code, or its operation with an event. The next call
// works, and the session ends as ever.
#include <climits>
#include <set>

#include "kit_all.h"
#include "network_contributions.h"
#include "network_marketdata.h"
#include "network_metadata.h"
#include "network_providers.h"
#include "network_referencedata.h"
#include "qor_testfailingnew.h"

namespace Tarnwell::kit {
namespace {

using network::Providers;
using network::ReferenceData;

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

int startSession(zrkapi_Session* session) { return zrkapi_Session_start(session); }
int startSession(zrkapi_ProviderSession* session) { return zrkapi_ProviderSession_start(session); }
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

TYPED_TEST(SessionsWithoutMemory, start) {
    this->forEachShortage([](auto& session, Shortage& shortage) {
        const int code = shortage.during([&] { return startSession(session); });
        if (code == 0) session.await("SessionStarted");
        EXPECT_OK(stopSession(session));
    });
}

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

class CallsWithoutMemory : public testing::Test {
protected:
    // A request that kept its place would hold up the next one.
    struct OneAtATime : Options {
        explicit OneAtATime(int port) : Options(port) { zrkapi_SessionOptions_setMaxPendingRequests(*this, 1); }
    };

    CallsWithoutMemory() {
        session.start();
        service = session.open(ReferenceData::NAME);
    }

    Server server;
    Session session{OneAtATime(server.port())};
    zrkapi_Service* service = nullptr;
};

TEST_F(CallsWithoutMemory, create) {
    const Options options(server.port());
    for (Shortage shortage(20); shortage.goesOn();) {
        zrkapi_Session* const made =
            shortage.during([&] { return zrkapi_Session_create(options, nullptr, nullptr, nullptr); });
        zrkapi_Session_destroy(made);
    }
}

TEST_F(CallsWithoutMemory, endQueuesAndDispatchers) {
    for (Shortage shortage; shortage.goesOn();) {
        zrkapi_EventQueue* const queue = zrkapi_EventQueue_create();
        zrkapi_EventDispatcher* const dispatcher = zrkapi_EventDispatcher_create(2);
        EXPECT_OK(zrkapi_EventDispatcher_start(dispatcher));
        EXPECT_OK(shortage.during([&] {
            zrkapi_EventDispatcher_destroy(dispatcher);
            return zrkapi_EventQueue_purge(queue) | zrkapi_EventQueue_destroy(queue);
        }));
    }
}

TEST_F(CallsWithoutMemory, openServices) {
    for (Shortage shortage; shortage.goesOn();) {
        Session other{Options(server.port())};
        other.start();
        const auto open = [&] { return zrkapi_Session_openService(other, ReferenceData::NAME); };
        if (shortage.during(open) != 0) {
            EXPECT_OK(open());
        }
        EXPECT_NE(other.service(ReferenceData::NAME), nullptr);
    }
}

TEST_F(CallsWithoutMemory, sendRequests) {
    const Request request = Request(service, "Echo").set("text", std::string(100, 'x'));
    for (Shortage shortage; shortage.goesOn();) {
        const auto send = [&] { return session.send(request, 1); };
        const bool isRefused = shortage.during(send) != 0;
        if (isRefused) {
            EXPECT_OK(send());
        }
        const Message outcome = session.next();
        EXPECT_TRUE(outcome == "EchoResponse" || (!isRefused && outcome == "RequestFailure")) << outcome;
    }
}

TEST_F(CallsWithoutMemory, cancelRequests) {
    const Request request = Request(service, "Echo").set("text", std::string(100, 'x'));
    server.hold({MessageType::REQUEST, ReferenceData::ECHO_CODE});
    for (Shortage shortage; shortage.goesOn();) {
        EXPECT_OK(session.send(request, 1));
        const auto cancel = [&] { return session.cancel(1); };
        if (shortage.during(cancel) != 0) {
            EXPECT_OK(cancel());
        }
    }
    server.release();
    EXPECT_OK(session.send(request, 1));
    EXPECT_EQ(session.next(), "EchoResponse");
}

TEST_F(CallsWithoutMemory, print) {
    EXPECT_OK(session.send(Request(service, "Echo").set("text", std::string(10'000, 'x')), 1));
    const Message message = session.next();
    const auto append = [](const char* data, int length, void* stream) {
        static_cast<std::string*>(stream)->append(data, static_cast<size_t>(length));
        return 0;
    };
    for (Shortage shortage; shortage.goesOn();) {
        std::string text;
        text.reserve(100'000);
        const auto print = [&] { return zrkapi_Message_print(message.handle(), append, &text, 0, -1); };
        if (shortage.during(print) == 0) {
            EXPECT_EQ(text, message.text());
        }
    }
}

TEST(PublishersWithoutMemory, publish) {
    Server server;
    Providers& providers = server.subject<Providers>();
    Publisher publisher(Options(server.port()));
    publisher.start();
    zrkapi_Service* const service = publisher.offer(Providers::QUOTES);
    const std::string name = Providers::QUOTES + std::string("/ALDR");
    const Topic topic = publisher.create(name);
    providers.subscribe(providers.awaitRegistration(Providers::QUOTES_CODE), {name});
    publisher.await("TopicRecap");
    size_t numPublished = 0;
    for (Shortage shortage; shortage.goesOn(); ++numPublished) {
        const Formatter event(service);
        event.message("Quote", topic).set("last", "1.5");
        if (shortage.during([&] { return publisher.publish(event); }) != 0) {
            EXPECT_OK(publisher.publish(event));
        }
    }
    server.await({MessageType::SUBSCRIPTION_DATA}, numPublished);
}

// A program repeats each call that fails, and has filled the same in the end. Some of its elements have many members.
class FillingWithoutMemory : public testing::Test {
protected:
    FillingWithoutMemory() {
        apisvsch::ServiceDefinition definition = network::definitionOf("quotes");
        for (apisvsch::SequenceType& type : definition.schema.sequenceType) {
            if (type.name != "ContributedQuote" && type.name != "Level") continue;
            for (size_t i = type.element.size(); i < 100; ++i) {
                apisvsch::Element& note = type.element.emplace_back();
                note.name = "note" + std::to_string(i);
                note.type = "String";
            }
        }
        server.subject<network::Metadata>().define(definition);
        publisher.start();
    }

    template <class Function, class... Arguments>
    static void call(Function function, Arguments... arguments) {
        if (function(arguments...) != 0) {
            EXPECT_OK(function(arguments...));
        }
    }

    Server server;
    Publisher publisher{Options(server.port())};
    const std::string note = std::string(300, 'x');
    std::set<std::string> texts;  // of what was filled
};

TEST_F(FillingWithoutMemory, requests) {
    zrkapi_Service* const service = publisher.open(network::Contributions::NAME);
    for (Shortage shortage; shortage.goesOn();) {
        const Request request(service, "Quote");
        shortage.during([&] {
            zrkapi_Element *events = nullptr, *quote = nullptr;
            call(zrkapi_Element_getElement, zrkapi_Request_elements(request), &events, "events", nullptr);
            for (int i = 0; i < 3; ++i) {
                call(zrkapi_Element_appendElement, events, &quote);
                call(zrkapi_Element_setElementString, quote, "note99", nullptr, note.c_str());
                call(zrkapi_Element_setElementFloat64, quote, "last", nullptr, 1.5);
            }
            return 0;
        });
        texts.insert(request.elements().text());
    }
    EXPECT_THAT(texts, testing::SizeIs(1));
}

TEST_F(FillingWithoutMemory, events) {
    zrkapi_Service* const service = publisher.offer(Providers::QUOTES);
    const Topic topics[] = {publisher.create(Providers::QUOTES + std::string("/a")),
                            publisher.create(Providers::QUOTES + std::string("/b"))};
    for (Shortage shortage; shortage.goesOn();) {
        const Formatter event(service);
        shortage.during([&] {
            for (const Topic& topic : topics) {
                call(zrkapi_EventFormatter_appendMessage, event, "Sample", nullptr, topic);
                for (const char* name : {"string", "note"}) {
                    call(zrkapi_EventFormatter_setValueString, event, name, nullptr, note.c_str());
                }
                call(zrkapi_EventFormatter_appendMessage, event, "Book", nullptr, topic);
                call(zrkapi_EventFormatter_pushElement, event, "levels", nullptr);
                for (int i = 0; i < 3; ++i) {
                    call(zrkapi_EventFormatter_appendElement, event);
                    call(zrkapi_EventFormatter_setValueString, event, "note99", nullptr, note.c_str());
                    call(zrkapi_EventFormatter_popElement, event);
                }
                call(zrkapi_EventFormatter_popElement, event);
            }
            return 0;
        });
        EXPECT_OK(zrkapi_Event_addRef(event));
        std::string text;
        for (const Message& message : Event(event).messages()) text += message.text();
        texts.insert(text);
    }
    EXPECT_THAT(texts, testing::SizeIs(1));
}

class SubscriptionsWithoutMemory : public testing::TestWithParam<const char*> {
protected:
    SubscriptionsWithoutMemory() {
        session.start();
        subscribe();
        EXPECT_EQ(awaitOutcome(), "SubscriptionStarted");
        EXPECT_OK(session.cancel(id));
    }

    static network::Settings settings() {
        network::Settings settings;
        settings.instanceId = GetParam();
        return settings;
    }
    SubscriptionList makeList() const { return {{network::MarketData::topic("ALDR"), id}}; }
    int subscribe() { return session.subscribe(makeList()); }
    Message awaitOutcome() {
        for (;;) {
            const Message message = session.next();
            if (message.id() == id && (message == "SubscriptionStarted" || message == "SubscriptionFailure")) {
                return message;
            }
        }
    }

    Server server{settings()};
    Session session{Options(server.port())};
    int64_t id = 0;
};
INSTANTIATE_TEST_SUITE_P(Direct, SubscriptionsWithoutMemory, testing::Values(""));
INSTANTIATE_TEST_SUITE_P(Routed, SubscriptionsWithoutMemory, testing::Values("one"));

TEST_P(SubscriptionsWithoutMemory, begin) {
    for (Shortage shortage; shortage.goesOn();) {
        ++id;
        const SubscriptionList list = makeList();
        if (shortage.during([&] { return session.subscribe(list); }) != 0) {
            EXPECT_OK(subscribe());
            EXPECT_EQ(awaitOutcome(), "SubscriptionStarted");
        } else {
            awaitOutcome();
        }
        EXPECT_OK(session.cancel(id));
    }
}

TEST_P(SubscriptionsWithoutMemory, areCancelled) {
    for (Shortage shortage; shortage.goesOn();) {
        ++id;
        EXPECT_OK(subscribe());
        EXPECT_EQ(awaitOutcome(), "SubscriptionStarted");
        if (shortage.during([&] { return session.cancel(id); }) != 0) {
            EXPECT_OK(session.cancel(id));
        }
        EXPECT_OK(subscribe());
        EXPECT_EQ(awaitOutcome(), "SubscriptionStarted");
    }
}

}  // namespace
}  // namespace Tarnwell::kit
