#include "network_configuration.h"

namespace Tarnwell::network {

using a_cfgrelaymsg::Request;
using a_cfgrelaymsg::Response;

ConfigurationService::ConfigurationService(Server* server) {
    server->serve(REQUESTS, [server](const Packet& packet) {
        const std::optional<Request> request = packet.payload.decode<Request>();
        Response response = responseWith({{"simulated", "127.0.0.1", static_cast<unsigned short>(server->port()), 1}});
        if (!request || request->selectionId() != Request::getPlatformConfig) {
            response.make<Response::error>({1, "Only platforms are configured here"});
        }
        packet.answer(MessageType::RESPONSE, response);
    });
}

Response ConfigurationService::responseWith(const std::vector<a_cfgrelaymsg::Host>& hosts) {
    const a_cfgrelaymsg::Configuration playlist{{{hosts}}, "1", "simulated network"};
    Response response;
    response.make<Response::platformConfig>().files.push_back(
        {"playlist.xml", Payload(playlist, Encoding::e_XML).bytes});
    return response;
}

}  // namespace Tarnwell::network
