// The service "//zrk/contrib" of quotes.xml, which takes contributions. The server's record has them.
#pragma once

#include "network_server.h"

namespace Tarnwell::network {

struct ContributedQuote {
    std::string topic;
    double last = 0;

    bool operator==(const ContributedQuote&) const = default;
    ATTRIBUTES(ContributedQuote) = {ATTRIBUTE(topic, "TOPIC"), ATTRIBUTE(last)};
};

struct Contribution {
    std::vector<ContributedQuote> events;

    ATTRIBUTES(Contribution) = {ATTRIBUTE(events)};
};

struct Receipt {
    int numEvents = 0;

    ATTRIBUTES(Receipt) = {ATTRIBUTE(numEvents)};
};

class Contributions : public Subject {
public:
    static constexpr const char* NAME = "//zrk/contrib";
    static constexpr int QUOTE_CODE = 711, HINT_CODE = 712;  // the second has no answer

    static Filter requests(int code = QUOTE_CODE) { return {MessageType::REQUEST, code}; }

    explicit Contributions(Server* server) : d_server(*server) {
        server->serve(requests(), decoding<Contribution>([](const Packet& packet, const Contribution& contribution) {
                          packet.answer(MessageType::RESPONSE, Receipt{static_cast<int>(contribution.events.size())});
                      }));
        server->serve(requests(HINT_CODE), ignore);
    }

    // Of all requests, in the order of their coming.
    std::vector<ContributedQuote> contributed(int code = QUOTE_CODE) const {
        std::vector<ContributedQuote> quotes;
        for (const Packet& packet : d_server.received(requests(code))) {
            const Contribution contribution = packet.payload.decode<Contribution>().value();
            quotes.insert(quotes.end(), contribution.events.begin(), contribution.events.end());
        }
        return quotes;
    }

private:
    Server& d_server;
};

}  // namespace Tarnwell::network
