// The simulated network as a program, for people:
//
//     simulated_network 8194
//     simulated_network 8194 server.p12 PASSWORD trusted.p7     over TLS, for clients with a trusted certificate
//
// Then each line of its input tells it how to treat its clients: friendly, slow, silent, hostile or gone, followed by
// the number of a connection if only one is meant, and by the step from which on that holds: "silent 3 2" greets the
// third client and lets it in, but never tells it whether to use TLS. It ends with its input.
#include <iostream>
#include <sstream>

#include "network_server.h"

using namespace Tarnwell::network;

int main(int argc, char** argv) {
    Settings settings;
    settings.port = argc > 1 ? std::atoi(argv[1]) : 8194;
    if (argc > 4) {
        auto& tls = settings.tls.emplace();
        tls.certificateBundleFile = argv[2];
        tls.certificateBundlePassword = argv[3];
        tls.trustedCertificatesFile = argv[4];
        tls.trustedCertificatesType = Tarnwell::a_ossl::StreamSocketFactory::PKCS7_DER;
    }
    Server server(settings);
    std::cout << "The simulated network listens on port " << server.port() << std::endl;

    static const std::map<std::string, Behaviour::Mood> moods = {{"friendly", Behaviour::FRIENDLY},
                                                                 {"slow", Behaviour::SLOW},
                                                                 {"silent", Behaviour::SILENT},
                                                                 {"hostile", Behaviour::HOSTILE},
                                                                 {"gone", Behaviour::GONE}};
    for (std::string line; std::getline(std::cin, line);) {
        std::istringstream words(line);
        std::string mood;
        int connection = 0;
        Behaviour behaviour;
        words >> mood >> connection >> behaviour.firstStep;
        const auto found = moods.find(mood);
        if (found == moods.end()) {
            std::cout << "friendly, slow, silent, hostile or gone?" << std::endl;
            continue;
        }
        behaviour.mood = found->second;
        server.behave(behaviour, connection);
    }
}
