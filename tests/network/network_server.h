// A server of the simulated network on this machine. It keeps the connections; what it knows beyond them it knows by
// its subjects, each in a file of its own. While it runs, it can be told how to treat its clients:
//
//     Server server;
//     server.hold({MessageType::REQUEST, ReferenceData::ECHO_CODE});  // answers late
//     ...
//     const Packet request = server.await({MessageType::REQUEST, ReferenceData::ECHO_CODE}).back();
//     server.release();
//     server.subject<Metadata>().setChunkSize(100);
#pragma once

#include <chrono>
#include <climits>
#include <iosfwd>
#include <list>
#include <map>
#include <set>
#include <typeindex>

#include "network_connection.h"
#include "network_packet.h"
#include "network_thread.h"
#include "qavmt_listener.h"

namespace Tarnwell::network {

class Server;

// Something that servers know, such as a service. Its constructor takes the Server* and says which packets it serves
// and which commands it obeys; network_subjects.cpp lists those that every server has. It lives on the network's
// thread: what it offers to tests goes through run().
class Subject {
public:
    virtual ~Subject() = default;
    virtual void onSessionEnd(const Peer&) {}
};

// Called on the network's thread.
using Handler = std::function<void(const Packet&)>;
using Command = std::function<void(std::istream& arguments, std::ostream& output)>;

inline void ignore(const Packet&) {}

// A handler that calls handle(packet, message), and fails the packets whose payload is no such message.
template <class Message>
Handler decoding(std::function<void(const Packet&, const Message&)> handle) {
    return [handle = std::move(handle)](const Packet& packet) {
        const std::optional<Message> message = packet.payload.decode<Message>();
        message ? handle(packet, *message) : packet.fail();
    };
}

// Any thread may call every function; the network's own thread none that waits.
class Server {
public:
    // Ends the process when the port is taken, or the credentials are no good.
    explicit Server(Settings settings = {});
    virtual ~Server();  // closes all connections

    int port() const { return settings().port; }
    std::string address() const { return "127.0.0.1:" + std::to_string(port()); }
    const Settings& settings() const { return d_services.settings; }

    // Those of this process, which are one network; the oldest first.
    static std::vector<Server*> all();

    // ---- Further ports lead here too, as other names of a host do, or a balancer, or a tunnel.

    int addPort();

    // Drops the connections that have come by this port, and for the time being all that come.
    void block(int port);
    void unblock(int port);

    // ---- Connections have the numbers 1, 2, 3... in the order in which they come.

    // 0 stands for all, also for those to come. One that hasn't come yet can be told already.
    void behave(const Behaviour& behaviour, int connection = 0);

    void drop();  // those that have been let in; new ones are welcome

    // All connections end, and the server is another instance of its cluster from now on, or the same.
    void restart(const std::string& instanceId);

    std::vector<Peer> peers() const;  // that have been let in

    // Waits until so many connections are open; false when that takes longer than half a minute.
    [[nodiscard]] bool waitForConnections(int count) const;

    // ---- Clients without a socket, whose peers have outlets of their own. Only the subjects know them.

    void receive(const Packet& packet);
    void endSession(const Peer& peer);

    // ---- A packet goes to the newest handler whose filter matches. So tests can step in front of the subjects.

    // For so many packets, or until it is withdrawn by the number that this returns.
    int serve(Filter filter, Handler handler, int numPackets = INT_MAX);
    void withdraw(int handlerNumber);

    // From within a handler: lets the next older one that matches have the packet.
    void passOn(const Packet& packet);

    // Such packets wait. release() ends all holds, and those that have waited go their way, in the order of arrival.
    void hold(Filter filter);
    void release();

    // ---- The record of what has arrived, whatever became of it.

    std::vector<Packet> received(const Filter& filter = {}) const;
    // The same, once there are so many. Throws when that takes longer than half a minute, which fails a test.
    std::vector<Packet> await(const Filter& filter, size_t count = 1) const;
    void forgetPackets();

    // ---- Subjects

    // Made when it is first asked for.
    template <class Kind>
    Kind& subject() {
        return static_cast<Kind&>(findOrMake(typeid(Kind), [this] { return std::make_unique<Kind>(this); }));
    }

    // On the network's thread, unless the server has ended by then.
    void after(std::chrono::microseconds delay, std::function<void()> job);

    // What people can tell the program simulated_network. The first word of the usage names the command.
    void addCommand(const std::string& usage, const std::string& purpose, Command command);
    std::string obey(const std::string& line);  // returns the output

private:
    struct HandlerEntry {
        int number;
        Filter filter;
        Handler handler;
        int numPackets;
    };
    struct CommandEntry {
        std::string help;
        Command command;
    };

    int listen(int port);
    void addOwnCommands();
    void addSubjects();
    Subject& findOrMake(std::type_index kind, const std::function<std::unique_ptr<Subject>()>& make);
    void dispatch(const Packet& packet, int olderThan);

    void onAccepted(int port, std::unique_ptr<qavso::StreamSocket> socket);
    void onClosed(int connection);

    Connection::Services d_services;
    // Not a base of the server, whose type changes during its destruction while connections may still come.
    struct Door : qavmt::Listener::Owner {
        explicit Door(Server* server) : d_server_p(server) {}
        void onAccepted(qavmt::Listener& listener, std::unique_ptr<qavso::StreamSocket> socket) override {
            d_server_p->onAccepted(listener.localAddress().port(), std::move(socket));
        }
        void onAcceptFailure(qavmt::Listener& listener, int event, int errorCode) override;

        Server* d_server_p;
    } d_door{this};

    // Of the network's thread.
    std::vector<std::shared_ptr<qavmt::Listener>> d_listeners;
    std::set<int> d_blockedPorts;
    Behaviour d_behaviour;
    std::map<int, Behaviour> d_announced;  // of connections to come
    std::map<int, std::shared_ptr<Connection>> d_connections;
    int d_lastConnection = 0;

    std::list<std::shared_ptr<HandlerEntry>> d_handlers;  // the newest first
    int d_lastHandler = 0;
    int d_runningHandler = 0;
    std::vector<int> d_holds;
    std::vector<std::pair<Packet, int>> d_held;  // with the number of its hold
    std::vector<Packet> d_record;

    std::vector<std::pair<std::type_index, std::unique_ptr<Subject>>> d_subjects;  // after those that they use
    std::map<std::string, CommandEntry> d_commands;
    std::shared_ptr<int> d_lifetime = std::make_shared<int>();  // timers hold it weakly
};

}  // namespace Tarnwell::network
