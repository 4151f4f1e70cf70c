#include "hostile_servers.h"

#include <deque>
#include <utility>

#include "network_cluster.h"
#include "qenbb_blobutil.h"
#include "zrkapi_platformproxyimpl.h"

namespace Tarnwell::hostile {

using network::MessageProlog;
using network::OptionType;
using network::Packet;
using qormt::LockGuard;

namespace {

constexpr int NUM_SERVERS = 2, NO_SERVER = -1;

network::Server* makeServer(const std::string& id) {
    network::Settings settings = network::Cluster::instance(id);
    settings.recordsPackets = false;
    auto* const server = new network::Server(settings);
    network::Cluster& cluster = server->subject<network::Cluster>();
    cluster.join("east");
    cluster.greetWith({"east", {{"p1", "127.0.0.1", 1}, {"p2", "127.0.0.1", 2}}});
    return server;
}

network::Server& serverAt(int index) {
    static network::Server* const servers[NUM_SERVERS] = {makeServer("p1"), makeServer("p2")};
    return *servers[index];
}

int findServer(const std::string& address) {
    return address.ends_with(":1") ? 0 : address.ends_with(":2") ? 1 : NO_SERVER;
}

// From an attempt to connect until its end has been told.
struct Line : network::Outlet, std::enable_shared_from_this<Line> {
    network::Peer peer() { return {1, weak_from_this()}; }

    void sendBytes(std::string_view packets) override {
        for (MessageProlog header; !packets.empty(); packets.remove_prefix(header.packetNumBytes())) {
            if (header.load(packets.data(), static_cast<int>(packets.size())) < 0) std::abort();
            inbound.emplace_back(header, packets.substr(header.prologNumBytes(), header.payloadNumBytes()));
        }
    }

    int server = NO_SERVER;
    PlatformTransport::EventCallback onEvent;
    PlatformTransport::MessageCallback onMessage;

    // Of the network's thread.
    bool isUp = false;
    std::deque<std::pair<MessageProlog, std::string>> inbound;
};

}  // namespace

class Servers::Transport : public PlatformTransport {
public:
    explicit Transport(Kind kind) : d_kind(kind) {}

    int start(EventCallback onEvent, MessageCallback onMessage, const qors::TimeInterval&) override {
        const auto line = std::make_shared<Line>();
        line->onEvent = std::move(onEvent);
        line->onMessage = std::move(onMessage);
        LockGuard guard(d_mutex);
        line->server = findServer(d_address);
        d_line = line;
        d_isEnding = line->server == NO_SERVER;
        d_sent.clear();
        d_numServed = 0;
        return 0;
    }
    void stop() override {
        LockGuard guard(d_mutex);
        d_isEnding = true;
    }

    int sendMessage(const MessageProlog& header, const qenbb::Blob& payload, Loss) override {
        LockGuard guard(d_mutex);
        if (d_isEnding) return -1;
        d_sent.push_back({d_line->peer(), header, {payload, header.encoding()}});
        return 0;
    }

    int setAddress(const std::string& address) override {
        LockGuard guard(d_mutex);
        d_address = address;
        return 0;
    }
    std::string description() const override {
        LockGuard guard(d_mutex);
        return d_address;
    }
    std::optional<std::string> getProperty(const std::string& name) const override {
        const int server = findServer(description());
        if (server == NO_SERVER || d_kind == ANONYMOUS || (d_kind == MIXED && server == 0)) return std::nullopt;
        if (name == "CLUSTER_INSTANCE_ID") return serverAt(server).settings().instanceId;
        if (name == "CLUSTER_INFO_SUPPORTED" && d_kind == CLUSTERED) return "1";
        return std::nullopt;
    }

    bool serve() {
        LockGuard guard(d_mutex);
        if (d_isEnding) return false;
        const std::vector packets(d_sent.begin() + std::exchange(d_numServed, d_sent.size()), d_sent.end());
        network::Server& server = serverAt(d_line->server);
        guard.unlock();
        for (const Packet& packet : packets) server.receive(packet);
        return !packets.empty();
    }

    // One event or packet.
    bool deliver() {
        LockGuard guard(d_mutex);
        const bool isEnding = d_isEnding;
        const std::shared_ptr<Line> line = isEnding ? std::exchange(d_line, nullptr) : d_line;
        guard.unlock();
        if (!line) return false;
        if (isEnding) {
            if (line->isUp) serverAt(line->server).endSession(line->peer());
            line->onEvent(line->isUp ? TERMINATED : FAILED, 1);
        } else if (!std::exchange(line->isUp, true)) {
            line->onEvent(CONNECTED, 0);
        } else if (!line->inbound.empty()) {
            const auto& [header, payload] = line->inbound.front();
            line->onMessage(header, qenbb::BlobUtil::copyOf(payload));
            line->inbound.pop_front();
        } else {
            return false;
        }
        return true;
    }

    void send(MessageProlog header, std::string_view payload) {
        LockGuard guard(d_mutex);
        if (d_isEnding) return;
        if (header.contextIdNumWords() == 1 && header.contextId() < d_sent.size()) {
            const Packet& request = d_sent[d_sent.size() - 1 - header.contextId()];
            header.setContextId(request.header.contextId());
            const auto destination = header.findOption(OptionType::PROTOCOL_OPTION_DEST_ADDR);
            const auto source = request.option(OptionType::PROTOCOL_OPTION_SRC_ADDR);
            if (destination != header.optionsEnd() && source) {
                header.removeOption(destination);
                (void)header.addOption(OptionType::PROTOCOL_OPTION_DEST_ADDR, *source);
            }
        }
        header.setPayloadNumBytes(static_cast<uint32_t>(payload.size()));
        d_line->inbound.emplace_back(header, payload);
    }

private:
    const Kind d_kind;
    mutable qormt::Mutex d_mutex;
    std::string d_address GUARDED_BY(d_mutex);
    std::shared_ptr<Line> d_line GUARDED_BY(d_mutex);
    bool d_isEnding GUARDED_BY(d_mutex) = true;  // or has no line
    std::vector<Packet> d_sent GUARDED_BY(d_mutex);
    size_t d_numServed GUARDED_BY(d_mutex) = 0;
};

class Servers::Transports : public PlatformTransportManager {
public:
    explicit Transports(Servers* servers) : d_servers(*servers) {}

    int createTransport(std::shared_ptr<PlatformTransport>* transport, const ServerAddress& address, int) override {
        LockGuard guard(d_servers.d_mutex);
        *transport = d_servers.d_transports.emplace_back(std::make_shared<Transport>(d_servers.d_kind));
        return (*transport)->setAddress(address.toString());
    }
    int start() override { return 0; }
    void stop() override {}

private:
    Servers& d_servers;
};

// So that the same requests get the same answers in each run.
Servers::Servers(Kind kind) : d_kind(kind) {
    for (int i = 0; i < NUM_SERVERS; ++i) serverAt(i).subject<network::Streams>().numberAnew();
}

Servers::~Servers() = default;

std::shared_ptr<PlatformProxy> Servers::create(const PlatformProxyConfig& config) {
    return std::make_shared<PlatformProxyImpl>(config, std::make_unique<Transports>(this),
                                               make<EventDispatcherImpl>(1));
}

std::vector<std::shared_ptr<Servers::Transport>> Servers::transports() const {
    LockGuard guard(d_mutex);
    return d_transports;
}

bool Servers::serve() {
    bool hasServed = false;
    for (const auto& transport : transports()) hasServed |= transport->serve();
    return hasServed;
}

bool Servers::deliver() {
    bool hasDelivered = false;
    for (const auto& transport : transports()) {
        while (transport->deliver()) hasDelivered = true;
    }
    return hasDelivered;
}

void Servers::send(int server, MessageProlog header, std::string_view payload) {
    for (const auto& transport : transports()) {
        if (findServer(transport->description()) == server) transport->send(header, payload);
    }
}

void Servers::drop(int server) {
    for (const auto& transport : transports()) {
        if (findServer(transport->description()) == server) transport->stop();
    }
}

}  // namespace Tarnwell::hostile
