// Clients that offer services: what each has registered, and the way to ask them something. To answer a registration
// late, never or with another type, see Server.
#pragma once

#include <map>

#include "apimsg_resultcode.h"
#include "apisc_rangeset.h"
#include "network_server.h"

namespace Tarnwell::network {

// One service code on one connection.
struct Registration {
    enum Part { PUBLISHING, RESOLUTION, OPERATIONS };

    Peer peer;
    Part part = PUBLISHING;
    int code = 0;

    // Of the publishing part.
    std::string serviceName = {};
    std::string group = {};
    int priority = 0;
    apisc::RangeSet ranges = {};  // of active sub-service codes, with their priorities
};

class Providers : public Subject {
public:
    // "//zrk/quotes" of quotes.xml, which has no data until a provider registers it.
    static constexpr const char* QUOTES = "//zrk/quotes";
    static constexpr int QUOTES_CODE = 700, HISTORY_CODE = 701;

    explicit Providers(Server* server);

    // ---- Registrations

    void refuse(int code, const std::string& text = "Refused");  // from now on
    void accept(int code);                                       // again

    std::vector<Registration> registrations() const;  // the oldest first
    std::vector<int> codes(int connection = Filter::ANY) const;

    // These throw when they have to wait for half a minute.
    std::vector<Registration> awaitRegistrations(size_t count) const;  // until there are exactly so many
    Registration awaitRegistration(int code) const;                    // the newest one

    // Who gets the work: of those with the highest priority, the oldest.
    std::optional<Registration> findPublisher(std::string_view serviceName) const;
    std::optional<Registration> find(Registration::Part part, int code) const;

    // For subjects: told of each one that is withdrawn, or goes with its connection.
    void onWithdrawal(std::function<void(const Registration&)> listener);

    // ---- Questions

    // Gets each answer on the network's thread; or, last, null when the registration has ended before the final one.
    using OnAnswer = std::function<void(const Packet*)>;

    // Sends the packet under a context id of its own, which it returns. The answers are in the server's record too.
    uint32_t ask(const Registration& provider, MessageProlog header, const Payload& payload,
                 OnAnswer onAnswer = nullptr);
    void cancel(uint32_t contextId);  // tells the provider, if the question is open

    // A subscription request as providers want it, with the number of the last tick that the subscriber has.
    uint32_t subscribe(const Registration& provider, const std::vector<std::string>& topics, int sequenceNumber = 0,
                       OnAnswer onAnswer = nullptr);

    void onSessionEnd(const Peer& peer) override;

private:
    struct Question {
        Peer peer;
        int code;
        OnAnswer onAnswer;
    };

    template <class Message, class Handle>
    void serve(int messageType, Handle handle);
    apimsg::ResultCode add(Registration registration);
    void withdraw(const Peer& peer, std::optional<int> code);
    std::optional<Registration> findBest(const std::function<bool(const Registration&)>& fits) const;
    void takeAnswer(const Packet& packet);

    Server& d_server;
    std::vector<Registration> d_registrations;
    std::map<int, std::string> d_refusals;
    std::vector<std::function<void(const Registration&)>> d_listeners;
    std::map<uint32_t, Question> d_questions;  // by context id
    uint32_t d_lastContextId = 0x7000'0000;
};

}  // namespace Tarnwell::network
