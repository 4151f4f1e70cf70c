// Random events over two identities and three platforms.
#include "zrkapi_authorizations.h"

#include <gtest/gtest.h>

#include <random>

#include "zrkapi_testauthorization.h"

using namespace Tarnwell;

namespace {

class World final : public Authorizations::Effects {
public:
    explicit World(unsigned seed) : d_random(seed) {}

    void step() {
        const int action = draw(20);
        if (action < 3) return addRequest();
        if (action < 4) return cancelRequest();
        if (action < 6) return togglePlatform(draw(3));
        if (action < 7) return revoke();
        // Mostly one of the last attempts, but also those that have been abandoned.
        if (!d_calls.empty()) react(d_calls.size() - 1 - draw(std::min<int>(d_calls.size(), 12)), draw(4) != 0);
    }

    // The back ends grant whatever is still asked.
    void comeToRest() {
        if (d_up.empty()) togglePlatform(0);
        for (size_t index = 0; index < d_calls.size(); ++index) {
            if (d_calls[index].isLive) react(index, true);
        }
        for (const auto& [request, state] : d_requests) {
            EXPECT_NE(state, OPEN);
            if (state != SUCCEEDED) continue;
            for (const auto& [platform, connection] : d_up) EXPECT_TRUE(request->identity->isAuthorizedOn(connection));
        }
        for (const auto& [platform, connection] : d_up) EXPECT_EQ(d_numReady[connection], 1);

        for (const auto& [request, state] : d_requests) cancel(request);
        EXPECT_EQ(d_machine.numIdentities(), 0u);
        for (const Call& call : d_calls) EXPECT_FALSE(call.isLive);
        for (const auto& identity : d_identities) EXPECT_FALSE(identity->isAuthorized());
    }

private:
    using Attempt = Authorizations::Attempt;
    using RequestPtr = Authorizations::RequestPtr;
    using Answer = AuthorizationAnswer;

    enum State { OPEN, SUCCEEDED, ENDED };
    struct Call {
        enum Kind { V2, VC, PERMISSIONS, WAIT, CLONE } kind;
        Attempt attempt;
        size_t numTokens = 0;
        bool isLive = true, isAnswered = false;
    };

    int draw(int count) { return static_cast<int>(d_random() % count); }

    void addRequest() {
        AuthorizationSource source{d_service, *d_service->findOperation(draw(2) ? "V2" : "VC"), {}, {}, {}};
        if (draw(2)) source.token = "token";
        const auto request = std::make_shared<UserRequest>(integerId(1), nullptr, d_identities[draw(2)], source);
        const auto keepsIdentity = [&](const auto& entry) {
            return entry.first->identity == request->identity && entry.second != ENDED;
        };
        if (std::ranges::none_of(d_requests, keepsIdentity)) awaitAll(*request->identity);
        d_requests.emplace_back(request, OPEN);
        d_machine.add(request);
    }
    // Its next request will be sent, and succeeds when all connections of now have answered or gone.
    void awaitAll(const UserHandleImpl& identity) {
        std::set<ConnectionContext>& awaited = d_awaited[identity.number()] = {};
        for (const auto& [platform, connection] : d_up) awaited.insert(connection);
        d_isAwaitedEverywhere.insert(identity.number());
    }
    State& stateOf(const RequestPtr& request) {
        return std::ranges::find(d_requests, request, &std::pair<RequestPtr, State>::first)->second;
    }
    void cancelRequest() {
        if (!d_requests.empty())
            cancel(RequestPtr(d_requests[draw(static_cast<int>(d_requests.size()))].first), draw(2));
    }
    void cancel(const RequestPtr& request, bool isInterrupted = false) {
        stateOf(request) = ENDED;
        if (!d_machine.cancel(request)) return;
        if (isInterrupted) step();
        awaitAll(*request->identity);
        d_machine.resume(*request->identity);
    }
    void togglePlatform(int platform) {
        if (const auto entry = d_up.extract(platform)) {
            for (auto& [identity, awaited] : d_awaited) awaited.erase(entry.mapped());
            return d_machine.connectionDown(entry.mapped());
        }
        const ConnectionContext connection(platform, ++d_lastConnectionId);
        d_up.emplace(platform, connection);
        if (d_machine.connectionUp(connection)) reportReady(connection);
    }
    void revoke() {
        AuthorizationUpdate update{d_identities[draw(2)]->number(), {}, {}};
        update.content.data.make<apimsg::AuthorizationUpdateInfo::revoked>();
        if (!d_up.empty()) d_machine.onUpdate(update, d_up.begin()->second);
    }

    void react(size_t index, bool isKind) {
        const Call call = d_calls[index];
        if (call.isAnswered && (call.kind != Call::VC || isKind)) return;
        d_calls[index].isAnswered = true;
        if (call.kind == Call::WAIT) return d_machine.onWaitEnded(call.attempt);
        if (call.kind == Call::CLONE) {
            if (!isKind && draw(2)) return (void)d_machine.onNoTokens(call.attempt, 1, "");
            return (void)d_machine.onTokens(call.attempt, std::vector<qenbb::Blob>(call.numTokens - !isKind));
        }
        const apimsg::MessageProlog header = TestAuthorization::headerOf(0);
        if (!isKind)
            return (void)d_machine.onAnswer(call.attempt,
                                            {std::array{Answer::FAILED, Answer::MISSING, Answer::LOST}[draw(3)]});
        if (call.kind == Call::VC) return (void)d_machine.onAnswer(call.attempt, {Answer::OPENED, &header});
        if (call.isLive) d_awaited[call.attempt.identityNumber].erase(call.attempt.connection);
        d_machine.onAnswer(call.attempt, {Answer::GRANTED, call.kind == Call::V2 ? &header : nullptr});
    }

    void send(const Attempt& attempt, const Ref<UserHandleImpl>&,
              const Authorizations::BackEndRequest& request) override {
        EXPECT_EQ(d_up.at(attempt.connection.platformId()), attempt.connection);
        d_calls.push_back({request.source->isV2() ? Call::V2 : Call::VC, attempt});
    }
    void askPermissions(const Attempt& attempt, const Ref<UserHandleImpl>&) override {
        d_calls.push_back({Call::PERMISSIONS, attempt});
    }
    void wait(const Attempt& attempt) override { d_calls.push_back({Call::WAIT, attempt}); }
    void cloneToken(const Attempt& attempt, const Authorizations::SourcePtr&, size_t numCopies) override {
        d_calls.push_back({Call::CLONE, attempt, numCopies});
    }
    void abandon(uint64_t number) override { EXPECT_TRUE(std::exchange(d_calls.at(number - 1).isLive, false)); }
    void sendNodeStatus(const Ref<UserHandleImpl>&, const ConnectionContext&, int) override {}
    void endUsesOf(const Ref<UserHandleImpl>& identity) override {
        EXPECT_FALSE(identity->isAuthorized());
        awaitAll(*identity);
    }
    void reportProgress() override {}
    void reportReady(const ConnectionContext& connection) override { EXPECT_EQ(++d_numReady[connection], 1); }
    void tellSuccess(const RequestPtr& request, const Authorizations::SourcePtr&, const qenbb::Blob&) override {
        EXPECT_EQ(std::exchange(stateOf(request), SUCCEEDED), OPEN);
        EXPECT_TRUE(d_awaited[request->identity->number()].empty());
        if (!d_isAwaitedEverywhere.erase(request->identity->number())) return;
        for (const auto& [platform, connection] : d_up) {
            EXPECT_TRUE(d_numReady[connection] == 0 || request->identity->isAuthorizedOn(connection));
        }
    }
    void tellFailure(Authorizations::Withdrawal withdrawal) override {
        for (const RequestPtr& request : withdrawal.requests) {
            EXPECT_EQ(std::exchange(stateOf(request), ENDED), withdrawal.wasAuthorized ? SUCCEEDED : OPEN);
        }
    }

    static inline const Ref<ServiceImpl>& service() {
        static const Ref<ServiceImpl> made = makeTestService(TestAuthorization::DEFINITION);
        return made;
    }

    std::minstd_rand d_random;
    const Ref<ServiceImpl> d_service = service();
    const Ref<UserHandleImpl> d_identities[2] = {make<UserHandleImpl>(), make<UserHandleImpl>()};
    qutl::CategoryHolder d_silence{0};
    Authorizations d_machine{this, [] { return 2; }, d_silence};

    std::vector<std::pair<RequestPtr, State>> d_requests;
    std::vector<Call> d_calls;  // in the order of their numbers
    std::map<int, ConnectionContext> d_up;
    std::map<uint32_t, std::set<ConnectionContext>> d_awaited;
    std::set<uint32_t> d_isAwaitedEverywhere;  // on all connections that can be used, until the first success
    std::map<ConnectionContext, int> d_numReady;
    int d_lastConnectionId = 0;
};

TEST(Authorizations, giveEveryRequestOneOutcomeAndEveryConnectionItsIdentities) {
    const unsigned firstSeed = std::random_device()();
    for (unsigned seed = firstSeed; seed != firstSeed + 400 && !HasFailure(); ++seed) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        World world(seed);
        for (unsigned i = 0; i < seed % 200; ++i) world.step();
        world.comeToRest();
    }
}

}  // namespace
