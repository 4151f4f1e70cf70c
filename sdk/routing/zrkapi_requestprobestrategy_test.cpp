#include "zrkapi_requestprobestrategy.h"

#include <gtest/gtest.h>

#include <sstream>

#include "apimsg_vocabulary.h"
#include "zrkapi_testrequestprovider.h"

namespace Tarnwell {
namespace {

constexpr unsigned CODE = 501;

// One code, whose request waits until the event "answered", and connections with the names A, B and C.
class Scene {
public:
    Scene() {
        d_strategy.probe(CODE);
        EXPECT_EQ(d_provider->sendRequest({0, CODE}, {}, {}, [](auto&&...) {}, {}), 0);
    }

    // The record of the last of some events.
    std::string play(const std::string& events) {
        ProbeStrategyState state;
        std::istringstream words(events);
        for (std::string word; words >> word;) play(&(state = {}), word);
        std::string text;
        const auto add = [&](const std::string& what) { text += (text.empty() ? "" : " ") + what; };
        for (size_t i = 0; i < state.timers.size(); ++i) add("timer");
        for (const auto& request : state.probeRequests) add("echo" + nameOf(request.connection));
        if (!state.updatedServiceCodes.empty()) add("moved" + nameOf(*d_view->getServiceCodeConnection(CODE)));
        if (state.updatedServiceCodes.empty() && state.isConnectionLost) add("lost");
        for (const auto& notice : state.serviceNotices)
            add((notice.isDown ? "DOWN" : "UP") + nameOf(notice.connection));
        return text;
    }

private:
    static std::string nameOf(const ConnectionContext& connection) { return {char('A' + connection.platformId())}; }

    void play(ProbeStrategyState* state, const std::string& word) {
        using apimsg::MessageType;
        if (word == "timer") return d_strategy.timerCb(state, CODE);
        if (word == "answered") return d_provider->answer(0, RequestResult::FINAL_RESPONSE);
        const ConnectionContext connection(word.back() - 'A', 1);
        const std::string event = word.substr(0, word.size() - 1);
        if (event == "+") return d_strategy.addConnection(state, connection);
        if (event == "-") return d_strategy.removeConnection(state, connection);
        if (event == "up") return d_strategy.addServiceCodeOnConnection(state, connection, CODE);
        if (event == "down") return d_strategy.removeServiceCodeOnConnection(state, connection, CODE);
        ASSERT_TRUE(event == "echoes" || event == "refuses");
        const int type = event == "echoes" ? MessageType::ECHO_RESPONSE : MessageType::ERRORCOMM;
        d_strategy.probeResponseCb(state, {type, CODE}, CODE, connection);
    }

    const std::shared_ptr<ServiceConnectionView> d_view = std::make_shared<ServiceConnectionView>();
    const std::shared_ptr<TestRequestProvider> d_provider = std::make_shared<TestRequestProvider>();
    RequestProbeStrategy d_strategy{d_view, d_provider, 1};
};

TEST(RequestProbeStrategy, turnsEventsIntoRecords) {
    const struct {
        const char* what;
        std::vector<std::pair<const char*, const char*>> steps;
    } cases[] = {
        {"follows connections without a notice",
         {{"+B", "movedB"}, {"+A", ""}, {"+C", ""}, {"-B", "movedA"}, {"-C", "lost"}, {"-A", ""}, {"+C", "movedC"}}},
        {"needs no echo where no request waits", {{"+A +B answered downA", "movedB"}}},
        {"passes over who is down or refuses, and tries all again",
         {{"+D +A +B +C downB", ""},
          {"downD", "echoA DOWND"},
          {"refusesA", "echoC"},
          {"refusesA", ""},
          {"refusesC", "timer"},
          {"timer", "echoA"},
          {"refusesA", "echoC"},
          {"echoesC", "movedC UPC"},
          {"echoesA", ""},
          {"timer", ""}}},
        {"has one timer", {{"+A +B downA refusesB", "timer"}, {"+C", "echoC"}, {"refusesC", ""}, {"timer", "echoB"}}},
        {"lets a timer wait for an echo", {{"+A +B downA refusesB +C timer", ""}, {"refusesC", "timer"}}},
        {"tells of one down", {{"+A +B +C downA", "echoB DOWNA"}, {"downC", ""}, {"downB", "timer"}}},
        {"ends when the code is up where it was", {{"+A downA", "DOWNA"}, {"upA", "UPA"}}},
        {"ends when the code is up elsewhere", {{"+A +B +C downA upC", "movedC UPC"}}},
        {"ends with a lone connection", {{"+A downA -A", ""}, {"+B", "movedB UPB"}}},
        {"ends with a further connection", {{"+A downA answered +B", "movedB UPB"}}},
        {"ends in a timer", {{"+A +B downA refusesB answered timer", "movedB UPB"}}},
        {"ends after a refusal", {{"+A +B +C downA answered refusesB", "movedC UPC"}}},
        {"ends when the candidate goes", {{"+A +B +C downA answered -B", "movedC UPC"}}},
        {"ends when the candidate goes down", {{"+A +B +C downA answered downB", "movedC UPC"}}},
        {"ends when the old connection goes", {{"+A +B downA -A", "movedB UPB"}}},
        {"probes when it falls back to where the code is down",
         {{"+A +B +C downB -A", "echoC movedB DOWNB"}, {"echoesC", "movedC UPC"}}},
        {"takes a late echo", {{"+A +C +D downA +B refusesC echoesC", "movedC UPC"}}},
        {"takes no late news of a lost connection", {{"+A +B +C downA -B echoesB", ""}, {"upB", ""}}},
        {"takes no echo that a route change has overtaken", {{"+A +B +C downA downB echoesB", ""}}},
        {"remembers what is down before its connection comes", {{"downA +A", "movedA DOWNA"}, {"+B", "echoB"}}},
    };
    for (const auto& [what, steps] : cases) {
        Scene scene;
        for (const auto& [events, record] : steps) EXPECT_EQ(scene.play(events), record) << what << ": " << events;
    }
}

}  // namespace
}  // namespace Tarnwell
