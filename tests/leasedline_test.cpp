// Programs on a leased line, against a simulated network at the port that the library knows.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/file.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "kit_all.h"
#include "network_configuration.h"

using namespace Tarnwell;
using namespace Tarnwell::kit;
using network::ConfigurationService;

namespace {

constexpr int REMOTE = 8196;  // a developer's own simulated network may have the other one

// Builds are tested side by side, and only one can listen there.
struct PortLock {
    PortLock() { EXPECT_EQ(flock(file, LOCK_EX), 0); }
    ~PortLock() { close(file); }

    const int file = open((std::filesystem::temp_directory_path() / "zrkapi-port-8196.lock").c_str(),
                          O_CREAT | O_RDONLY | O_CLOEXEC, 0644);
};

struct LeasedLine : testing::Test {
    static network::Settings settings() {
        network::Settings settings = serverSettings(TLS);
        settings.port = REMOTE;
        return settings;
    }

    const PortLock lock;
    network::Server server{settings()};
};

}  // namespace

TEST_F(LeasedLine, theExampleGetsItsServersAndConnectsToThem) {
    std::vector<std::string> command{EXAMPLES "/leased_line", std::to_string(REMOTE)};
    for (const std::string& argument : exampleCredentials()) command.push_back(argument);
    Program example(command);
    for (const char* text : {"Server 127.0.0.1:8196", "Encrypted", "SessionStarted", "SessionTerminated"})
        example.await(text);

    using a_cfgrelaymsg::Request;
    const auto request = server.await(ConfigurationService::REQUESTS).front().payload.decode<Request>();
    EXPECT_EQ(request.value().get<Request::getPlatformConfig>().taskname, "wyvplatformclient");
}

TEST_F(LeasedLine, leavesNothingBehind) {
    const std::vector<std::string> files = credentials("client");
    zrkapi_TlsOptions* const tls =
        zrkapi_TlsOptions_createFromFiles(files[0].c_str(), files[1].c_str(), files[2].c_str());
    int numRequests = 0;
    server.serve(ConfigurationService::REQUESTS, [&](const network::Packet& packet) {
        ++numRequests % 5 == 0 ? packet.fail() : server.passOn(packet);
    });
    // On a busy machine more of them fail, as their own time-outs pass.
    const auto callOnFourThreads = [&](int numCalls) {
        {
            std::jthread threads[4];
            for (std::jthread& thread : threads) {
                thread = std::jthread([&] {
                    for (int i = 0; i < numCalls / 4; ++i) {
                        (void)zrkapi_WyvUtil_getOptionsForLeasedLines(Options(1), tls, REMOTE);
                    }
                });
            }
        }
        EXPECT_TRUE(server.waitForConnections(0));
        server.forgetPackets();
    };
    callOnFourThreads(20);
    const Leftovers before;
    EXPECT_TRUE(leavesNoMemory([&] { callOnFourThreads(getenv("EMULATOR") ? 20 : 100); }, 100'000));
    EXPECT_TRUE(before.noDescriptorsOrThreads());
    zrkapi_TlsOptions_destroy(tls);
}
