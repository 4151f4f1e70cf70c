#include "network_configuration.h"

namespace Tarnwell::network {

ConfigurationService::ConfigurationService(Server* server) {
    server->serve(REQUESTS, [server](const Packet& packet) {
        const std::optional<a_cfgrelaymsg::Request> request = packet.payload.decode<a_cfgrelaymsg::Request>();
        a_cfgrelaymsg::Response response =
            responseWith({{"simulated", "127.0.0.1", static_cast<unsigned short>(server->port()), 1}});
        if (!request || request->selectionId() != a_cfgrelaymsg::Request::getPlatformConfig) {
            response.make<a_cfgrelaymsg::Response::error>({1, "Only platforms are configured here"});
        }
        packet.answer(MessageType::RESPONSE, response);
    });
}

a_cfgrelaymsg::Response ConfigurationService::responseWith(const std::vector<a_cfgrelaymsg::Host>& hosts) {
    const a_cfgrelaymsg::Configuration playlist{{{hosts}}, "1", "simulated network"};
    a_cfgrelaymsg::Response response;
    response.make<a_cfgrelaymsg::Response::platformConfig>().files.push_back(
        {"playlist.xml", Payload(playlist, Encoding::e_XML).bytes});
    return response;
}

}  // namespace Tarnwell::network
