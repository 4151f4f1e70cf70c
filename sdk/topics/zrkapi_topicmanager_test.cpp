/*
 * Drives a TopicManager with a test provider and checks the events it sends, the entries it leaves
 * in the topic list and the correlation ids it holds. The fixture sets up services whose topics
 * resolve by themselves, by topic string or by object id. A typical scenario starts with call(),
 * feeds open requests through answer(), looks at events with take() and closes with entries(),
 * which also checks that the call has ended. The fixture keeps just the latest list and one
 * completion counter, so a call that succeeds should be closed with entries() before the next one
 * starts.
 */
#include "zrkapi_topicmanager.h"

#include <gmock/gmock.h>

#include "qutl_testobserver.h"
#include "zrkapi_testprovider.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

// The two codes must differ: answer() tells by the service code of the last request which kind of
// response to build.
constexpr int RESOLVE_CODE = 7, OBJECT_ID_CODE = 8;
// The flags are positional, so they depend on the field order of Settings. RESOLVE_AND_CREATE and
// CREATE differ only in the last one.
const TopicManager::CallSettings RESOLVE{}, RESOLVE_AND_CREATE{false, true}, CREATE{false, true, true},
    REGISTER_AND_CREATE{true, true, true};
using ObjectIdResponse = apimsg::ObjectIdResolveResponse;

struct TopicCreation : qutl::LoggerManagerTest, TestProvider {
    TopicCreation() {
        registerService("//ns/asks")->publisherResolutionServiceId = RESOLVE_CODE;
        const Ref<ServiceImpl> byObjectId = registerService("//ns/objects");
        byObjectId->resolutionServiceName = Name("//ns/resolver");
        byObjectId->contributionPricingSource = "SRC";
        // The resolver is declared further down, but member initializers run before this body, so
        // it exists already.
        resolver->addOperation("ObjectIdResolveRequest", OBJECT_ID_CODE);
        // Put straight into the service manager, not through registerService(): it can be found as
        // a resolver, while a CREATE call for a topic of its own is refused as not registered.
        serviceManager->services.set("//ns/resolver", resolver);
    }

    // Remembers the list even when the call is refused, so that a test can check afterwards that
    // it was unlocked.
    int call(const Ref<TopicListImpl>& topicList, const TopicManager::CallSettings& settings) {
        list = topicList;
        return topics->createTopics(list, settings, [this] {
            ++numCompletions;
            topics->deleteTopics({});  // no lock is held
        });
    }
    // listOf() numbers the correlation ids from 1 in list order: position 0 shows up as @1 in the
    // events, position 1 as @2.
    int call(const Lines& topicStrings, const TopicManager::CallSettings& settings) {
        return call(listOf(topicStrings), settings);
    }

    // Status and message of each, when the call has ended and left nothing behind.
    Lines entries() {
        // Reading the counter also resets it, so several calls in one test are each checked for
        // exactly one completion.
        EXPECT_EQ(std::exchange(numCompletions, 0), 1);
        EXPECT_EQ(context.correlationRegistry->size(), 0u);
        // A locked list refuses changes, so a successful addAttribute() shows that the lock is
        // gone.
        EXPECT_EQ(list->addAttribute("unlocked"), 0);
        Lines lines;
        // The number of lines so far is the next position: each read adds one line, and the first
        // read past the end stops the loop. Every entry must have its message by now, as it is
        // dereferenced unchecked.
        while (list->read(lines.size(), [&](const TopicListImpl::Entry& entry) {
            lines.push_back(std::to_string(entry.status) + ' ' + describe(static_cast<MessageImpl&>(*entry.message)));
        })) {
        }
        return lines;
    }

    // Answers the request sent last, so at least one must have been sent. ASSERT_EQ leaves only
    // this helper: after a failed encoding the test goes on with the request unanswered.
    template <class Response>
    void answer(const Response& response, RequestResult::Type result = RequestResult::FINAL_RESPONSE) {
        apimsg::MessageProlog header;
        header.setEncoding(apimsg::Encoding::e_BER);
        qenbb::Blob payload(context.blobBufferFactory.get());
        ASSERT_EQ(apimsg::PayloadUtil::encodeMessage(&payload, &header, response), 0);
        provider->answer(provider->numSent() - 1, result, header, payload);
    }

    // On the road of the last request. Without a resolved string the topic is refused.
    struct Result {
        int position;
        std::optional<std::string> resolved;
    };
    // Builds the same results in both forms and sends the one that fits the last request. A braced
    // list can't deduce the template's Response, so calls like answer({{0, other}}) or answer({})
    // come here.
    void answer(std::vector<Result> results, RequestResult::Type type = RequestResult::FINAL_RESPONSE) {
        apimsg::ResolveResponse byString;
        ObjectIdResponse byPosition;
        // Choosing the alternative up front makes answer({}) an empty list of results, which
        // differs from a response with no choice made.
        auto& objects = byPosition.make<ObjectIdResponse::objectIdResolveResult>();
        for (const auto& [position, resolved] : results) {
            apimsg::ResolveResult& result = byString.resolveResult.emplace_back();
            // For a position outside the list the lambda doesn't run and the topic string stays
            // empty, which gives a result that matches no topic.
            list->read(position, [&](const auto& entry) { result.topicString = entry.topic; });
            result.uniqueTopicString = resolved;
            objects.push_back({"", std::nullopt, resolved.value_or(""), position});
            if (resolved) continue;
            // Both forms of refusal carry the same four values, so "them BAD 3 No" can be expected
            // on either road.
            result.responseCode = {{}, "No", "them", {}, "BAD", {}, {}, {}};
            (void)result.responseCode.result.set(3);
            objects.back().resolveError = {"them", 3, "BAD", "No", {}};
        }
        provider->last().header().serviceCode() == RESOLVE_CODE ? answer(byString, type) : answer(byPosition, type);
    }

    const Ref<ServiceImpl> service = registerService("//ns/svc");
    const Ref<ServiceImpl> resolver = make<ServiceImpl>(Name("//ns/resolver"));
    Ref<TopicListImpl> list;
    int numCompletions = 0;
};

}  // namespace

// A failure at position 1 is reported before the success at position 0. The first and third
// strings differ in the case of the service name and in the query, yet share topic #-2, and each
// still gets its own pair of events.
TEST_F(TopicCreation, tellsOfFailuresFirstThenOfEachTopic) {
    registerService("//ns/pubsub")->publisherKind = ServiceImpl::PUB_SUB_CONTRIBUTION;
    // This resolver is unknown to the service manager, so the topic fails for a bad service just
    // as with a service that is unknown itself.
    registerService("//ns/lost")->resolutionServiceName = Name("//ns/nobody");
    ASSERT_EQ(call({"//ns/SVC/a?x=1", "//ns/svc/ZRK:a", "//ns/svc/a"}, CREATE), 0);
    const std::string failure =
        "TopicCreateFailure ProviderSession UNCLASSIFIED -1 Create Topic Failure due to "
        "Resolution Failure  //ns/svc/ZRK:a @2";
    EXPECT_THAT(
        take(),
        ElementsAre("ResolutionFailure ProviderSession BAD_ARGS 4 Resolution failure: bad topic - //ns/svc/ZRK:a @2",
                    failure, "ResolutionSuccess //ns/SVC/a?x=1 #-2 @1", "TopicCreated //ns/SVC/a?x=1 #-2 @1",
                    "ResolutionSuccess //ns/svc/a #-2 @3", "TopicCreated //ns/svc/a #-2 @3"));
    EXPECT_THAT(entries(), ElementsAre(StartsWith("1 TopicCreated"), "2 " + failure, StartsWith("1 TopicCreated")));

    // With RESOLVE an unknown service costs only its own entry, status 2. With CREATE an
    // unregistered service refuses the whole call, as the next test shows.
    ASSERT_EQ(call({"//ns/svc/b", "//ns/Unknown/a", "//ns/pubsub/a", "//ns/lost/a"}, RESOLVE), 0);
    EXPECT_EQ(take().size(), 1u);
    const std::string bad = "2 ResolutionFailure ProviderSession BAD_ARGS 2 Resolution failure: bad service - ";
    EXPECT_THAT(entries(), ElementsAre("1 ResolutionSuccess //ns/svc/b @1", bad + "//ns/Unknown @2",
                                       bad + "//ns/pubsub @3", bad + "//ns/lost @4"));

    // An empty list has nothing to wait for, so the completion must have run inside the call.
    ASSERT_EQ(call(Lines(), CREATE), 0);
    EXPECT_THAT(entries(), IsEmpty());
}

TEST_F(TopicCreation, thatIsRefusedLeavesNothingBehind) {
    EXPECT_TRUE(failsWith(call({"//ns/svc/a", "//ns/svc/"}, CREATE), ZRKAPI_ERROR_ILLEGAL_ARG,
                          "Cannot parse specified topic. Bad Topic - '//ns/svc/'"));
    // The second topic would need a request. None may go out before all services are checked; the
    // sum below includes numSent().
    EXPECT_TRUE(failsWith(call({"//ns/svc/a", "//ns/asks/a", "//ns/Resolver/a"}, CREATE), ZRKAPI_ERROR_ILLEGAL_ARG,
                          "Service //ns/Resolver has not been registered"));
    EXPECT_EQ(list->addAttribute("unlocked"), 0);
    // Occupies the id of the second topic, so the call fails after the first one could be entered.
    // Id 1 must then be taken out again, or the registry isn't empty below.
    ASSERT_TRUE(context.correlationRegistry->add(intId(2), nullptr));
    EXPECT_TRUE(failsWith(call({"//ns/svc/a", "//ns/svc/b"}, CREATE), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID,
                          "Duplicate correlation id: [ valueType=INT classId=0 value=2 ]"));
    EXPECT_EQ(list->addAttribute("unlocked"), 0);
    EXPECT_TRUE(context.correlationRegistry->take(intId(2)));
    // All terms are counts, so the sum is 0 only if each of them is.
    EXPECT_EQ(context.correlationRegistry->size() + provider->numSent() + numCompletions + take().size(), 0u);

    // Nor does it take anything from a call that works on the same list.
    ASSERT_EQ(call({"//ns/asks/a"}, CREATE), 0);
    // Id 1 belongs to the running call. The refused one must not free it while cleaning up, which
    // the next line proves by still finding it.
    EXPECT_EQ(call(list, CREATE), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID);
    // Taking the id away lets the next attempt get past the duplicate check and run into the lock
    // of the list.
    EXPECT_TRUE(context.correlationRegistry->take(intId(1)));
    EXPECT_TRUE(failsWith(call(list, CREATE), ZRKAPI_ERROR_ILLEGAL_STATE, "TopicList is locked for update"));
    EXPECT_EQ(list->add("//ns/asks/b", intId(2)), ZRKAPI_ERROR_ILLEGAL_STATE);
    answer({});
    EXPECT_THAT(entries(), ElementsAre(StartsWith("1 TopicCreated")));
}

// At the first topic's two events only id 2 is still registered. At the second topic's events no
// id is left and the list is open again, so a handler can already reuse both. The completion comes
// after all four.
TEST_F(TopicCreation, freesAnIdBeforeItsEventsAndTheListBeforeTheLast) {
    std::vector<std::pair<size_t, bool>> seen;  // ids in use, whether the list is free
    onEvent = [&] {
        seen.emplace_back(context.correlationRegistry->size(), list->addAttribute("a") == 0);
        EXPECT_EQ(numCompletions, 0);
    };
    ASSERT_EQ(call({"//ns/svc/a", "//ns/svc/b"}, CREATE), 0);
    EXPECT_EQ(seen, decltype(seen)({{1, false}, {1, false}, {0, true}, {0, true}}));
}

// Four topics on two roads make two requests. The request by object id goes out first, though the
// list starts with a topic for the other road.
TEST_F(TopicCreation, asksEachResolverOnce) {
    TopicManager::CallSettings settings = RESOLVE;
    settings.identity = make<UserHandleImpl>();
    ASSERT_EQ(call({"//ns/asks/a", "//ns/objects/x", "//ns/asks/a", "//ns/objects/y"}, settings), 0);
    ASSERT_EQ(provider->numSent(), 2u);
    const auto &objects = provider->sent(0), &strings = provider->sent(1);
    EXPECT_EQ(objects.header().messageType(), 1214);
    EXPECT_EQ(objects.header().serviceCode(), OBJECT_ID_CODE);
    // The correlation id counts within the request, not the list: //ns/objects/y is at list
    // position 3 but second in its request, hence 1.
    const apimsg::Topic second = decode<apimsg::ObjectIdResolveRequest>(objects.payload()).topics.at(1);
    EXPECT_EQ(std::tie(second.topicString, second.pricingSource, second.correlationId),
              std::tuple("//ns/objects/y", "SRC", 1));
    EXPECT_EQ(strings.header().messageType(), 1206);
    // The topic stands at positions 0 and 2 of the list but once in the request. The explicit
    // length is needed because the bytes contain zeros, where a plain C string would end.
    const std::string_view bytes("\x30\x80\xA0\x80\x0C\x0B//ns/asks/a\0\0\xA1\x80\0\0\0\0", 25);
    EXPECT_EQ(qenbb::BlobUtil::compare(strings.payload(), qenbb::BlobUtil::copyOf(bytes)), 0);
    EXPECT_EQ(strings.settings.identity, settings.identity);
    EXPECT_TRUE(strings.settings.retryOnFailover);

    // This answers the last request only. No event may come out until the other group has ended
    // too, as the call reports its topics together.
    answer({{0, "//ns/asks/A"}});
    EXPECT_THAT(take(), IsEmpty());
    apimsg::MessageProlog header;
    header.setEncoding(apimsg::Encoding::e_BER);
    provider->answer(0, RequestResult::FINAL_RESPONSE, header,
                     qenbb::BlobUtil::copyOf(
                         {"\x30\x80\xA0\x80\xA1\x80\x30\x80\x80\x01t\x82\x01u\x83\x01\x01\0\0\0\0\0\0\0\0", 25}));
    // One result for //ns/asks/a settles both entries with that string. The topic left unnamed,
    // @2, counts as resolved to itself.
    EXPECT_THAT(entries(), ElementsAre("1 ResolutionSuccess //ns/asks/A @1", "1 ResolutionSuccess //ns/objects/x @2",
                                       "1 ResolutionSuccess //ns/asks/A @3",
                                       "4 ResolutionFailure <zrkapi> UNCLASSIFIED -1 Illegal resolved topic @4"));
}

// Runs 9 cases on 2 roads with 3 settings, 54 calls in all, each with two topics. Whatever comes
// in, and however often, each topic must get its events exactly once.
TEST_F(TopicCreation, endsEachTopicOnceWhateverTheResolverDoes) {
    using enum RequestResult::Type;
    const std::string other = "//ns/svc/other";
    const struct {
        const char* name;
        std::function<void(const std::string& service)> act;
        // With creation reported, the status is 1 for success and 2 for any failure instead.
        int status;        // of the first topic, in a resolution list
        std::string text;  // in its message there
        // True when the whole group failed rather than a single topic; the creation failure then
        // lacks the words "due to Resolution Failure".
        bool isForGroup = false;
    } cases[] = {
        {"resolved",
         [&](auto) {
             answer({{0, other}});
         },
         1, other},
        {"refused",
         [&](auto) {
             answer({{0, {}}});
         },
         4, "them BAD 3 No"},
        {"named twice",
         [&](auto) {
             // The first outcome stands: two later refusals, one partial and one final, don't undo
             // the resolution.
             answer({{0, other}, {0, {}}}, PARTIAL_RESPONSE), answer({{0, {}}});
         },
         1, other},
        {"not named",
         [&](auto) {
             answer({{1, other}});
         },
         1, "/a"},
        {"after unknown ones",
         [&](auto) {
             // In a list of two, positions -1 and 2 name nothing. They must be skipped without
             // losing the valid refusal that follows them.
             answer({{-1, other}, {2, other}, {0, {}}});
         },
         4, "them BAD 3 No"},
        {"before a failure",
         [&](auto) {
             // A topic settled by a partial response keeps its result; the timeout fails only the
             // other one.
             answer({{0, other}}, PARTIAL_RESPONSE), answer({}, TIMEOUT);
         },
         1, other},
        {"after a cancel",
         [&](auto name) {
             // Deregistering ends the group, so the answer that follows finds no group and changes
             // nothing.
             deregister(name), answer({{0, other}, {1, other}});
         },
         2, "ProviderSession CANCELED -1 Canceled due to service deregistration", true},
        {"undecodable",
         [&](auto) {
             // A partial response that can't be decoded is passed over without an event. Only the
             // final one fails the group.
             provider->answer(provider->numSent() - 1, PARTIAL_RESPONSE);
             EXPECT_THAT(take(), IsEmpty());
             provider->answer(provider->numSent() - 1, FINAL_RESPONSE);
         },
         4, "ProviderSession CANCELED 1 Failed to decode ", true},
        {"lost", [&](auto) { answer({}, IO_ERROR); }, 4, "ProviderSession CANCELED 1 @1", true},
    };
    for (const std::string name : {"//ns/asks", "//ns/objects"}) {
        // Held here because each run deregisters the service and the next one adds this same
        // object again.
        const Ref<ServiceImpl> resolved = serviceManager->findService(name);
        for (const auto* settings : {&CREATE, &RESOLVE, &RESOLVE_AND_CREATE}) {
            for (const auto& c : cases) {
                SCOPED_TRACE(name + ' ' + c.name);
                registrar->add(resolved);
                ASSERT_EQ(call({name + "/a", name + "/b"}, *settings), 0);
                take();
                c.act(name);
                std::string events;
                for (const std::string& line : take()) events += line + '\n';
                const auto count = [&](const std::string& text) {
                    int n = 0;
                    for (size_t at = 0; (at = events.find(text, at)) != events.npos; ++at) ++n;
                    return n;
                };
                // Resolution and creation make two events for a topic, resolution alone makes one.
                // More would mean that it was settled twice.
                EXPECT_EQ(count(" @1"), settings->reportCreation ? 2 : 1);
                EXPECT_EQ(count(" @2"), settings->reportCreation ? 2 : 1);
                EXPECT_THAT(events, HasSubstr(c.text));

                const std::string entry = entries().at(0);
                if (!settings->reportCreation) {
                    EXPECT_THAT(entry, StartsWith(std::to_string(c.status) + " Resolution"));
                    EXPECT_THAT(entry, HasSubstr(c.text));
                } else {
                    EXPECT_THAT(entry, StartsWith(c.status == 1 ? "1 TopicCreated " + name : "2 TopicCreateFailure"));
                    EXPECT_EQ(entry.find("due to Resolution Failure") != entry.npos, c.status != 1 && !c.isForGroup);
                }
                // The # precedes a topic's id, so it appears only where a topic was really
                // created.
                EXPECT_EQ(entry.find('#') != entry.npos, c.status == 1 && settings->createResolvedTopics);

                deregister(name);  // would tell of a group that is left
                for (const std::string& line : take()) EXPECT_THAT(line, StartsWith("TopicDeleted"));
            }
        }
    }
}

// An error for the whole response ends the call even when it comes in a partial one. A response
// with no choice made names nobody, so the topic resolves to itself.
TEST_F(TopicCreation, byObjectIdEndsWithAnErrorForAllOrWithNothingSaid) {
    ASSERT_EQ(call({"//ns/objects/a"}, CREATE), 0);
    ObjectIdResponse response;
    response.make<ObjectIdResponse::responseError>({"them", 9, "LIMIT", "Too many", "DAILY"});
    answer(response, RequestResult::PARTIAL_RESPONSE);
    EXPECT_THAT(take(), ElementsAre("ResolutionFailure ProviderSession CANCELED 9 Too many DAILY @1",
                                    "TopicCreateFailure them LIMIT 9 Too many DAILY //ns/objects/a @1"));
    EXPECT_THAT(entries(), ElementsAre(StartsWith("2 TopicCreateFailure")));

    ASSERT_EQ(call({"//ns/objects/a"}, RESOLVE), 0);
    answer(ObjectIdResponse());
    EXPECT_THAT(entries(), ElementsAre("1 ResolutionSuccess //ns/objects/a @1"));

    // When the resolver lacks the operation no request is needed: the call ends without an answer
    // and the topic resolves to itself.
    serviceManager->services.set("//ns/resolver", make<ServiceImpl>(Name("//ns/resolver")));  // without the operation
    ASSERT_EQ(call({"//ns/objects/a"}, RESOLVE), 0);
    EXPECT_THAT(entries(), ElementsAre("1 ResolutionSuccess //ns/objects/a @1"));
}

// The call is still accepted after the stop. Topics that need a request fail with status 4, while
// the one that resolves by itself succeeds.
TEST_F(TopicCreation, failsWhenTheSessionIsStopping) {
    provider->stop();
    ASSERT_EQ(call({"//ns/asks/a", "//ns/objects/a", "//ns/svc/a"}, RESOLVE), 0);
    EXPECT_THAT(entries(), ElementsAre(StartsWith("4 "), StartsWith("4 "), StartsWith("1 ")));
}

TEST_F(TopicCreation, registersUnknownServicesOnTheWay) {
    const std::string failure = "2 ResolutionFailure ProviderSession CANCELED -1 ";
    const struct {
        std::function<void(ServiceImpl&)> define;  // none: the registration fails
        std::string expected;
    } cases[] = {
        {[](auto&) {}, "1 ResolutionSuccess //ns/new/b @2"},
        {[](auto& s) { s.publisherResolutionServiceId = RESOLVE_CODE; }, "4 ResolutionFailure them BAD 3 No @2"},
        {[](auto& s) { s.resolutionServiceName = Name("//ns/resolver"); }, "4 ResolutionFailure them BAD 3 No @2"},
        {[](auto& s) { s.resolutionServiceName = Name("//ns/nobody"); },
         failure + "resolution Service is not ready @2"},
        {[](auto& s) { s.publisherKind = ServiceImpl::PUB_SUB_CONTRIBUTION; },
         failure + "No Publisher Service Id is specified in the schema @2"},
        {nullptr, "3 ResolutionFailure ProviderSession CANCELED 2 Unknown @2"},
    };
    for (const auto& c : cases) {
        // The names differ only in case, so one registration, under the first spelling, serves
        // both topics.
        ASSERT_EQ(call({"//ns/New/a", "//ns/new/b"}, {.registerServices = true}), 0);
        ASSERT_EQ(registrar->registrations.size(), 1u);
        EXPECT_EQ(registrar->registrations[0].name, "//ns/New");
        const auto made = make<ServiceImpl>(Name("//ns/new"));
        if (c.define) c.define(*made);
        registrar->complete(c.define ? made : nullptr);
        // Only the services with a usable resolver lead to a request; in the other cases the
        // registration alone settles the topics.
        if (!provider->open().empty()) answer({{1, {}}});
        EXPECT_EQ(entries().at(1), c.expected);
        // Makes the service unknown again, so that the next case has to register it anew.
        deregister("//ns/new");
    }

    ASSERT_EQ(call({"//ns/New/a"}, REGISTER_AND_CREATE), 0);
    // Deregistration ends the group while its registration is still pending. The late failure then
    // finds no group, and the entry keeps the cancellation.
    topics->onServiceDeregistered(make<ServiceImpl>(Name("//ns/new")));
    registrar->complete(nullptr);
    EXPECT_THAT(entries(), ElementsAre(StartsWith("2 TopicCreateFailure ProviderSession CANCELED -1 Canceled due")));
}

// Entries with a topic reference skip resolution: //ns/asks/b needs no request, and the
// unregistered //ns/gone fails alone instead of refusing the call. The topic that was created
// before gets no event, just its entry.
TEST_F(TopicCreation, fromMessagesAsksNobody) {
    const Ref<TopicImpl> existing = create("//ns/svc/a");
    subscribe(A, {"//ns/asks/b"});
    take();
    const auto fromMessages = make<TopicListImpl>();
    ASSERT_EQ(fromMessages->add("//ns/svc/a", intId(1), TopicReference{existing->id}), 0);
    ASSERT_EQ(fromMessages->add("//ns/asks/b", intId(2), TopicReference()), 0);
    ASSERT_EQ(fromMessages->add("//ns/gone/c", intId(3), TopicReference()), 0);
    ASSERT_EQ(call(fromMessages, CREATE), 0);
    EXPECT_THAT(take(), ElementsAre("TopicCreated //ns/asks/b #-3 @2", "TopicActivated //ns/asks/b #-3",
                                    "TopicCreateFailure //ns/gone/c @3"));
    EXPECT_THAT(entries(), ElementsAre("1 ResolutionSuccess //ns/svc/a #-2 @1", StartsWith("1 TopicCreated"),
                                       StartsWith("2 TopicCreateFailure")));
}

// Two creations need two deletions. Naming the topic twice in one call counts as both, the null is
// skipped, and a single TopicDeleted comes out. A later creation gets the new id -3, as -2 isn't
// used again.
TEST_F(TopicCreation, isUndoneByAsManyDeletions) {
    const Ref<TopicImpl> topic = create("//ns/svc/a");
    TopicImpl::State before{};
    EXPECT_EQ(topics->addCreation(topic->id, &before), topic);
    EXPECT_EQ(before.numCreations, 1);
    take();
    topics->terminateSubscriptionsOnTopics({&topic, 1}, nullptr);
    EXPECT_THAT(take(), IsEmpty());
    const Ref<TopicImpl> again[] = {nullptr, topic, topic};
    topics->deleteTopics(again);
    EXPECT_THAT(take(), ElementsAre("TopicDeleted //ns/svc/a Topic has been deleted by publisher #-2"));
    EXPECT_FALSE(topics->addCreation(topic->id, &before));
    EXPECT_EQ(create("//ns/svc/a")->id, -3);
}

// For this kind of service the query is part of the topic, so x=1 and x=2 are two topics, and each
// is active without a subscriber.
TEST_F(TopicCreation, forContributionRequestsKeepsTheQueryAndActivatesAtOnce) {
    service->publisherKind = ServiceImpl::REQUEST_RESPONSE_CONTRIBUTION;
    const Ref<TopicImpl> first = create("//ns/svc/a?x=1");
    EXPECT_EQ(take().back(), "TopicActivated //ns/svc/a?x=1 #-2");
    EXPECT_NE(create("//ns/svc/a?x=2"), first);
    EXPECT_EQ(subscribers->numAvailableTopics(*service), 0u);
    take();
    // Termination deactivates the first topic but doesn't delete it. The deregistration then
    // deletes both and deactivates only the second, so neither is deactivated twice.
    topics->terminateSubscriptionsOnTopics({&first, 1}, nullptr);
    deregister("//ns/svc");
    EXPECT_THAT(take(),
                ElementsAre(StartsWith("TopicDeactivated //ns/svc/a?x=1"), StartsWith("TopicDeleted"),
                            "TopicDeactivated //ns/svc/a?x=2 Service that has been deregistered by publisher #-3",
                            StartsWith("TopicDeleted //ns/svc/a?x=2")));
}
