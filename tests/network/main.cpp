// The simulated network as a program, for people:
//
//     simulated_network 8194
//     simulated_network 8194 server.p12 PASSWORD trusted.p7     over TLS, for clients with a trusted certificate
//
// Then each line of its input is a command; one that it doesn't know, such as "help", lists them. "gone" drops all
// clients, "friendly" lets them in again, and "silent 3 2" greets the third one and lets it in, but never tells it
// whether to use TLS. It ends with its input.
#include <iostream>

#include "network_siblings.h"

using namespace Tarnwell::network;

int main(int argc, char** argv) {
    Settings settings;
    settings.recordsPackets = false;
    settings.port = argc > 1 ? std::atoi(argv[1]) : 8194;
    if (argc > 4) {
        auto& tls = settings.tls.emplace();
        tls.certificateBundleFile = argv[2];
        tls.certificateBundlePassword = argv[3];
        tls.trustedCertificatesFile = argv[4];
        tls.trustedCertificatesType = Tarnwell::a_ossl::StreamSocketFactory::PKCS7_DER;
    }
    Server server(settings);
    server.subject<Siblings>();
    server.obey("feed 5");
    std::cout << "The simulated network listens on port " << server.port() << std::endl;

    for (std::string line; std::getline(std::cin, line);) std::cout << server.obey(line) << std::flush;
}
