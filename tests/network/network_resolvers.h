// The two ways in which the network tells a provider the names of its topics: by a ResolveRequest to the service's
// publisher resolution id, and by an ObjectIdResolveRequest to its resolution service. A topic keeps its name unless a
// test says otherwise. Where a provider has registered the code, the question goes to that provider instead: so to one
// that has registered the default parts of "//zrk/bonds" itself.
#pragma once

#include <map>

#include "apimsg_topicstring.h"
#include "network_server.h"

namespace Tarnwell::network {

class Resolvers : public Subject {
public:
    // Those of resolved.xml. Each but the resolution service has the event Price.
    static constexpr const char* BONDS = "//zrk/bonds";  // with both resolution ids, and the operation Lookup
    static constexpr int BONDS_CODE = 720, LOOKUP_CODE = 721;
    static constexpr int SUBSCRIBER_RESOLUTION_CODE = 722, PUBLISHER_RESOLUTION_CODE = 723;

    static constexpr const char* FUNDS = "//zrk/funds";
    static constexpr const char* OBJECT_IDS = "//zrk/objectids";  // its resolution service
    static constexpr int FUNDS_CODE = 730, OBJECT_ID_CODE = 741;

    static constexpr const char* INDICATIONS = "//zrk/indications";  // takes contributions as ticks
    static constexpr int INDICATIONS_CODE = 750, INDICATIONS_RESOLUTION_CODE = 753;

    static constexpr int REFUSED = 2;  // the code of a topic's failure, whose category is NOT_FOUND

    explicit Resolvers(Server* server);

    // Topics are whole strings, with the name of their service.
    void resolveTo(const std::string& topic, const std::string& resolved);
    void refuse(const std::string& topic, const std::string& text = "Unknown topic");

    void setTopicsPerPacket(size_t count);  // longer answers come as partial responses and a final one

private:
    struct Verdict {
        std::string resolved;
        std::optional<std::string> refusal;
    };

    Verdict verdictOn(const std::string& topic) const;
    void resolve(const Packet& packet, const apimsg::ResolveRequest& request) const;
    void resolveObjectIds(const Packet& packet, const apimsg::ObjectIdResolveRequest& request) const;
    template <class Result, class MakeResponse>
    void answer(const Packet& request, int messageType, const std::vector<Result>& results, MakeResponse make) const;

    std::map<std::string, Verdict> d_verdicts;
    size_t d_topicsPerPacket = 10'000;
};

}  // namespace Tarnwell::network
