// Random histories. Each run takes the next seeds: --gtest_repeat searches further.
#include <gtest/gtest.h>

#include <random>

#include "qutl_testobserver.h"
#include "zrkapi_testsubscriptions.h"

namespace Tarnwell {
namespace {

class History {
public:
    History(SubscriptionWorld::Road road, unsigned seed) : d_world(road), d_random(seed) {}

    // The faults, with the story that led to them.
    std::string run() {
        for (int step = 0; step < 100; ++step) {
            act();
            for (const std::string& line : d_world.sent()) d_story += "    > " + line + '\n';
            if (!oneIn(3)) {  // else the application lags
                for (const std::string& line : d_world.told()) d_story += "    < " + line + '\n';
            }
        }
        const Lines faults = d_world.check();
        for (const std::string& line : d_world.sent()) d_story += "    >> " + line + '\n';
        return faults.empty() ? "" : d_story + testing::PrintToString(faults);
    }

private:
    int below(size_t limit) { return int(d_random() % limit); }
    bool oneIn(size_t count) { return below(count) == 0; }
    void note(const auto&... pieces) { (((qutl::appendText(&d_story, pieces)), d_story += ' '), ...), d_story += '\n'; }

    std::string topic() { return (oneIn(8) ? "//t/other/T" : "T") + std::to_string(++d_numTopics); }
    std::string router() { return std::array{"a", "a", "a", "b", "b", "b", "", "nowhere"}[size_t(below(8))]; }
    std::vector<std::string> routers() {
        std::vector<std::string> result(oneIn(12) ? 0 : oneIn(3) ? 2 : 1);
        for (std::string& name : result) name = router();
        return result;
    }

    void act() {
        const int kind = below(100);
        if (kind < 25) return actAsApplication();
        if (kind < 37) return changeNetwork();
        if (kind < 52) return changeStream();
        if (kind < 56 && !d_world.services->openings.empty())
            return note("opening"), d_world.completeOpening(!oneIn(3));

        if (kind == 56) return note("time passes"), d_world.passReconnectionInterval();

        const std::vector<size_t> open = d_world.provider->open();
        if (open.empty()) return;
        const size_t number = open[size_t(below(open.size()))];
        Answer how{.routers = routers()};
        constexpr RequestResult::Type failures[] = {RequestResult::TIMEOUT, RequestResult::ERROR_COMM,
                                                    RequestResult::AUTH_FAILURE, RequestResult::SEND_FAILURE};
        if (oneIn(14)) how.type = failures[below(4)];
        if (oneIn(14)) how.verdict = Answer::Verdict(1 + below(3));
        note("answer", number, how.type, int(how.verdict), testing::PrintToString(*how.routers));
        d_world.answerRequest(number, how);
    }

    void actAsApplication() {
        const int kind = below(20);
        const std::vector<SubscriptionSummary> live = d_world.manager->subscriptions();
        if (live.size() < 2 || (kind < 6 && live.size() < 10)) {
            const int id = ++d_lastId;
            note("subscribe", id);
            if (oneIn(5)) return void(d_world.createTemplate(id, topic()));
            return void(
                d_world.subscribe({{d_world.idOf(id), topic(), oneIn(5)}, {d_world.idOf(++d_lastId), topic()}}));
        }
        const int id = d_world.numberOf(live[size_t(below(live.size()))].correlationId);
        if (kind < 8) {
            const int any = oneIn(2) ? id : 1 + below(size_t(d_lastId));
            note("cancel", any), d_world.cancel(any);
        } else if (d_world.templates.contains(id)) {
            d_templateIds.insert(id);
            if (kind < 10) return note("release", id), void(d_world.templates.erase(id));
            note("request", id, ++d_lastId), d_world.sendRequest(id, d_lastId);
        } else if (!d_templateIds.contains(id)) {
            note("resubscribe", id, ++d_lastId), d_world.resubscribe(id, topic(), d_lastId, oneIn(4));
        }
    }

    void changeNetwork() {
        const int index = below(2);
        SubscriptionWorld::Server& server = d_world.servers[size_t(index)];
        if (!server.connection) {
            server.hasName = !oneIn(4);
            return note("connect", index, server.hasName), d_world.connect(index);
        }
        if (oneIn(3)) return note("lose", index), d_world.lose(index);
        if (d_world.road == SubscriptionWorld::ROUTED && server.hasName && oneIn(2)) {
            const bool isMember = server.isMember;
            note(isMember ? "leave" : "join", index);
            return isMember ? d_world.leaveCluster(index) : d_world.joinCluster(index);
        }
        const bool isUp = oneIn(2);
        note("service", index, isUp), d_world.setService(index, isUp);
    }

    void changeStream() {
        d_world.receiveCloses();
        const int index = below(2);
        const SubscriptionWorld::Server& server = d_world.servers[size_t(index)];
        if (server.streams.empty()) return;
        const auto [handle, stream] = *std::next(server.streams.begin(), below(server.streams.size()));
        const int kind = below(d_world.road == SubscriptionWorld::ROUTED ? 12 : 4);
        if (stream.isLost) return;
        note("stream", handle, "on", index, "kind", kind);
        if (kind < 2) return d_world.tick(server, stream.id);
        if (kind < 4) return d_world.loseStream(index, handle);
        if (kind < 8) return d_world.reroute(index, stream.id, kind < 6 ? "" : router());
        if (kind < 10) return d_world.reresolve(index, handle);
        d_world.reresolve(index, handle, d_world.resolution(stream.uts, routers()));
    }

    SubscriptionWorld d_world;
    std::mt19937 d_random;
    std::string d_story;
    std::set<int> d_templateIds;
    int d_lastId = 0, d_numTopics = 0;
};

using SubscriptionHistories = qutl::LoggerManagerTest;

TEST_F(SubscriptionHistories, LeaveNoSubscriptionSilentAndNoStreamOpen) {
    static unsigned lastSeed = 0;
    for (int count = 0; count < 150; ++count) {
        const unsigned seed = ++lastSeed;
        const auto road = seed % 3 == 0 ? SubscriptionWorld::LEGACY : SubscriptionWorld::ROUTED;
        const std::string faults = History(road, seed).run();
        ASSERT_TRUE(faults.empty()) << "seed " << seed << ":\n" << faults;
        observer->takeLines();
    }
}

}  // namespace
}  // namespace Tarnwell
