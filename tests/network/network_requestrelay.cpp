#include "network_requestrelay.h"

namespace Tarnwell::network {

RequestRelay::RequestRelay(Server* server) : d_providers(server->subject<Providers>()) {
    const auto serve = [&](int messageType, Registration::Part part) {
        server->serve({messageType}, [=, this](const Packet& packet) {
            const std::optional<Registration> provider = d_providers.find(part, packet.serviceCode());
            provider ? relay(packet, *provider) : server->passOn(packet);
        });
    };
    serve(MessageType::REQUEST, Registration::OPERATIONS);
    serve(MessageType::RESOLVE_REQUEST, Registration::RESOLUTION);
    server->serve({MessageType::CANCEL}, [=, this](const Packet& packet) {
        const auto open = d_open.extract({packet.peer, packet.header.contextId()});
        open ? d_providers.cancel(open.mapped()) : server->passOn(packet);
    });
}

void RequestRelay::relay(const Packet& request, const Registration& provider) {
    const Key key{request.peer, request.header.contextId()};
    const auto onAnswer = [this, key, asker = Packet{request.peer, request.header, {}}](const Packet* answer) {
        const bool isPartial = answer && answer->header.flags() & MessageProlog::e_PARTIAL;
        if (!isPartial) d_open.erase(key);
        if (!answer) return asker.fail();
        asker.answer(answer->messageType(), answer->payload, isPartial ? Packet::PARTIAL : Packet::FINAL);
    };
    d_open[key] = d_providers.ask(provider, request.header, request.payload, onAnswer);
}

void RequestRelay::onSessionEnd(const Peer& peer) {
    for (auto open = d_open.lower_bound({peer, 0}); open != d_open.end() && open->first.first == peer;) {
        d_providers.cancel(open->second);
        open = d_open.erase(open);
    }
}

}  // namespace Tarnwell::network
