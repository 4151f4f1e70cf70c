#include "network_server.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iomanip>
#include <iostream>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "qenbb_pooledblobbufferfactory.h"
#include "qors_systemtime.h"
#include "qutl_log.h"

namespace Tarnwell::network {
namespace {

ZRK_LOG_CATEGORY("network.Server");

std::vector<Server*>& servers() {
    static auto& servers = *new std::vector<Server*>;
    return servers;
}

qenbb::BlobBufferFactory* receiveBuffers() {
    static auto* const factory = new qenbb::PooledBlobBufferFactory(4096);
    return factory;
}

}  // namespace

Server::Server(Settings settings) {
    d_services.settings = std::move(settings);
    d_services.onPacket = [this](const Packet& packet) { receive(packet); };
    if (const auto& tls = d_services.settings.tls) {
        d_services.tls = std::make_unique<a_ossl::SslStreamSocketFactory>(*tls, &eventManager());
        if (d_services.tls->start() != 0) std::exit(1);
    }
    if (d_services.scheduler.start() != 0) std::exit(1);
    run([&] {
        d_services.settings.port = listen(d_services.settings.port);
        servers().push_back(this);
        addOwnCommands();
        addSubjects();
    });
}

Server::~Server() {
    run([&] {
        for (const auto& listener : d_listeners) listener->close();
        while (!d_connections.empty()) onClosed(d_connections.begin()->first);
        std::erase(servers(), this);
        d_lifetime.reset();
        while (!d_subjects.empty()) {
            const auto last = std::move(d_subjects.back().second);
            d_subjects.pop_back();
        }
        d_handlers.clear();
        d_services.tls.reset();
    });
}

std::vector<Server*> Server::all() {
    return run([] { return servers(); });
}

// ---- Connections

int Server::listen(int port) {
    qavmt::ListenOptions options;
    options.serverAddress = {"127.0.0.1", port};
    options.backlog = 1000;
    options.socketOptions.reuseAddress = true;
    options.socketOptions.tcpNoDelay = true;
    d_listeners.push_back(std::make_shared<qavmt::Listener>(0, options, &eventManager(), &d_door));
    int errorCode = 0;
    if (d_listeners.back()->open(&errorCode) == 0) return d_listeners.back()->localAddress().port();
    std::cerr << "The simulated network can't start on port " << port << ": " << strerror(errorCode) << '\n';
    std::_Exit(1);
}

int Server::addPort() {
    return run([&] { return listen(0); });
}

void Server::block(int port) {
    run([&] {
        d_blockedPorts.insert(port);
        for (const auto& [number, connection] : d_connections) {
            if (connection->channel().localAddress().port() == port) connection->channel().close();
        }
    });
}

void Server::unblock(int port) {
    run([&] { d_blockedPorts.erase(port); });
}

void Server::onAccepted(int port, std::unique_ptr<qavso::StreamSocket> socket) {
    if (d_blockedPorts.contains(port)) return;
    const int number = ++d_lastConnection;
    const auto channel =
        std::make_shared<MoodyChannel>(std::move(socket), apiso::Channel::Settings{&eventManager(), receiveBuffers()},
                                       [=, this] { onClosed(number); });
    const auto announced = d_announced.extract(number);
    channel->behave(announced ? announced.mapped() : d_behaviour);
    const auto& connection = d_connections[number] = std::make_shared<Connection>(number, channel, &d_services);
    connection->start();
    noteChange();
}

void Server::Door::onAcceptFailure(qavmt::Listener&, int, int errorCode) {
    std::cerr << "The simulated network can't accept a connection: " << strerror(errorCode) << '\n';
}

void Server::onClosed(int connection) {
    const Peer peer = d_connections.at(connection)->peer();
    const bool hadSession = d_connections.at(connection)->hasSession();
    d_connections.erase(connection);
    if (hadSession) endSession(peer);
    noteChange();
}

void Server::endSession(const Peer& peer) {
    run([&] {
        for (size_t i = 0; i < d_subjects.size(); ++i) d_subjects[i].second->onSessionEnd(peer);
    });
}

void Server::behave(const Behaviour& behaviour, int connection) {
    run([&] {
        const auto found = d_connections.find(connection);
        if (connection == 0) {
            d_behaviour = behaviour;
            d_announced.clear();
            for (const auto& [number, each] : d_connections) each->channel().behave(behaviour);
        } else if (found != d_connections.end()) {
            found->second->channel().behave(behaviour);
        } else if (connection > d_lastConnection) {
            d_announced[connection] = behaviour;
        }
    });
}

void Server::drop() {
    run([&] {
        for (const Peer& peer : peers()) behave({Behaviour::GONE}, peer.number());
    });
}

void Server::restart(const std::string& instanceId) {
    run([&] {
        for (const auto& [number, connection] : d_connections) connection->channel().close();
        d_services.settings.instanceId = instanceId;
    });
}

std::vector<Peer> Server::peers() const {
    return run([&] {
        std::vector<Peer> peers;
        for (const auto& [number, connection] : d_connections) {
            if (connection->hasSession()) peers.push_back(connection->peer());
        }
        return peers;
    });
}

bool Server::waitForConnections(int count) const {
    return waitUntil([&] { return std::ssize(d_connections) == count; });
}

// ---- Packets

void Server::receive(const Packet& packet) {
    run([&] {
        if (settings().recordsPackets) d_record.push_back(packet);
        dispatch(packet, INT_MAX);
        noteChange();
    });
}

void Server::dispatch(const Packet& packet, int olderThan) {
    const auto found = std::ranges::find_if(
        d_handlers, [&](const auto& entry) { return entry->number < olderThan && entry->filter.matches(packet); });
    if (found == d_handlers.end()) {
        ZRK_LOG(ERROR) << "Nobody serves " << MessageType::toString(packet.messageType()) << " for the code "
                       << packet.serviceCode();
        return;
    }
    const std::shared_ptr<HandlerEntry> entry = *found;  // it may withdraw itself
    if (entry->numPackets != INT_MAX && --entry->numPackets == 0) d_handlers.erase(found);
    const int outer = std::exchange(d_runningHandler, entry->number);
    entry->handler(packet);
    d_runningHandler = outer;
}

int Server::serve(Filter filter, Handler handler, int numPackets) {
    return run([&] {
        d_handlers.push_front(std::make_shared<HandlerEntry>(
            HandlerEntry{++d_lastHandler, std::move(filter), std::move(handler), numPackets}));
        return d_lastHandler;
    });
}

void Server::withdraw(int handlerNumber) {
    run([&] { d_handlers.remove_if([&](const auto& entry) { return entry->number == handlerNumber; }); });
}

void Server::passOn(const Packet& packet) { dispatch(packet, d_runningHandler); }

void Server::hold(Filter filter) {
    const auto keep = [this](const Packet& packet) { d_held.emplace_back(packet, d_runningHandler); };
    run([&] { d_holds.push_back(serve(std::move(filter), keep)); });
}

void Server::release() {
    run([&] {
        for (const int hold : std::exchange(d_holds, {})) withdraw(hold);
        for (const auto& [packet, hold] : std::exchange(d_held, {})) {
            if (packet.peer.isConnected()) dispatch(packet, hold);
        }
    });
}

std::vector<Packet> Server::received(const Filter& filter) const {
    return run([&] {
        std::vector<Packet> packets;
        std::ranges::copy_if(d_record, std::back_inserter(packets),
                             [&](const Packet& each) { return filter.matches(each); });
        return packets;
    });
}

std::vector<Packet> Server::await(const Filter& filter, size_t count) const {
    size_t numSeen = 0, numFound = 0;
    const bool haveCome = waitUntil([&] {
        for (; numSeen < d_record.size(); ++numSeen) numFound += filter.matches(d_record[numSeen]);
        return numFound >= count;
    });
    if (haveCome) return received(filter);
    throw std::runtime_error("The server has received " + std::to_string(numFound) + " of " + std::to_string(count) +
                             " packets of type " + MessageType::toString(filter.messageType));
}

void Server::forgetPackets() {
    run([&] { d_record = std::vector<Packet>(); });
}

// ---- Subjects

Subject& Server::findOrMake(std::type_index kind, const std::function<std::unique_ptr<Subject>()>& make) {
    return *run([&] {
        for (const auto& [each, subject] : d_subjects) {
            if (each == kind) return subject.get();
        }
        std::unique_ptr<Subject> made = make();  // may make others
        return d_subjects.emplace_back(kind, std::move(made)).second.get();
    });
}

void Server::after(std::chrono::microseconds delay, std::function<void()> job) {
    run([&] {
        eventManager().registerTimer(qors::SystemTime::nowRealtimeClock() + delay,
                                     [lifetime = std::weak_ptr(d_lifetime), job = std::move(job)] {
                                         if (lifetime.expired()) return;
                                         job();
                                         noteChange();
                                     });
    });
}

// ---- Commands

void Server::addCommand(const std::string& usage, const std::string& purpose, Command command) {
    std::ostringstream help;
    help << std::left << std::setw(32) << usage << ' ' << purpose << '\n';
    run([&] { d_commands[usage.substr(0, usage.find(' '))] = {help.str(), std::move(command)}; });
}

std::string Server::obey(const std::string& line) {
    std::istringstream words(line);
    std::ostringstream output;
    std::string name;
    words >> name;
    run([&] {
        if (const auto found = d_commands.find(name); found != d_commands.end()) {
            return found->second.command(words, output);
        }
        for (const auto& [each, entry] : d_commands) output << entry.help;
    });
    return output.str();
}

void Server::addOwnCommands() {
    static constexpr struct {
        Behaviour::Mood mood;
        const char* name;
        const char* purpose;
    } moods[] = {
        {Behaviour::FRIENDLY, "friendly", "treats all clients well, or one, from the first step or a later one"},
        {Behaviour::SLOW, "slow", "takes its time for every packet"},
        {Behaviour::SILENT, "silent", "says nothing more"},
        {Behaviour::HOSTILE, "hostile", "sends junk"},
        {Behaviour::GONE, "gone",
         "closes the connection; of all clients also those to come, until it is friendly again"}};
    for (const auto& each : moods) {
        addCommand(each.name + std::string(" [CONNECTION [STEP]]"), each.purpose,
                   [this, mood = each.mood](std::istream& arguments, std::ostream&) {
                       int connection = 0;
                       Behaviour behaviour{mood};
                       arguments >> connection >> behaviour.firstStep;
                       behave(behaviour, connection);
                   });
    }
    addCommand("instance ID", "is that instance for clients to come: they can ask for snapshots",
               [this](std::istream& arguments, std::ostream& output) {
                   arguments >> d_services.settings.instanceId;
                   output << "This is the instance " << settings().instanceId << '\n';
               });
}

}  // namespace Tarnwell::network
