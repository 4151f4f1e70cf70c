#include "network_routes.h"

#include <istream>

#include "network_tick.h"

namespace Tarnwell::network {

MessageProlog Routes::header() {
    constexpr int ROUTE_CHANGE = -2189;
    MessageProlog header(MessageType::ERRORCOMM, apimsg::ServiceCode::COMMUNICATION);
    (void)header.addOption(OptionType::APP_V0HDR_OPTIONTYPE_MISCVALUE, static_cast<uint32_t>(ROUTE_CHANGE));
    return header;
}

Payload Routes::payload(const std::vector<Change>& changes) {
    std::string bytes = bigEndian(0, 8) + bigEndian(changes.size(), 4);
    for (const auto& [code, isUp] : changes) bytes += bigEndian(code, 4) + bigEndian(isUp, 4) + bigEndian(0, 8);
    return {bytes, 0};
}

Routes::Routes(Server* server) : d_server(*server) {
    server->serve({MessageType::ECHO_REQUEST}, [](const Packet& packet) { packet.answer(MessageType::ECHO_RESPONSE); });
    const auto isRefused = [this](const Packet& packet) { return d_refused.contains(packet.serviceCode()); };
    for (const int type : {MessageType::ECHO_REQUEST, MessageType::REQUEST}) {
        server->serve({.messageType = type, .condition = isRefused}, [](const Packet& packet) { packet.fail(); });
    }

    const auto addCommand = [&](const char* usage, const char* purpose, std::function<void(int)> command) {
        server->addCommand(usage, purpose, [command](std::istream& arguments, std::ostream&) {
            for (int code = 0; arguments >> code;) command(code);
        });
    };
    addCommand("down CODE...", "announces service codes down", [this](int code) { down(code); });
    addCommand("up CODE...", "announces them up again", [this](int code) { up(code); });
    addCommand("refuse CODE...", "refuses their requests and echoes unannounced", [this](int code) { refuse(code); });
    addCommand("hold CODE...", "lets their packets wait", [server](int code) { server->hold({Filter::ANY, code}); });
    server->addCommand("release", "serves those that wait",
                       [server](std::istream&, std::ostream&) { server->release(); });
}

void Routes::announce(const std::vector<Change>& changes) {
    run([&] {
        for (const auto& [code, isUp] : changes) refuse(code, !isUp);
        for (const Peer& peer : d_server.peers()) peer.send(header(), payload(changes));
    });
}

void Routes::refuse(int serviceCode, bool isRefused) {
    run([&] { isRefused ? (void)d_refused.insert(serviceCode) : (void)d_refused.erase(serviceCode); });
}

}  // namespace Tarnwell::network
