// What a server has received, and how it answers. Any thread may call every function.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "apimsg_messageprolog.h"
#include "apimsg_vocabulary.h"
#include "qenat_type.h"
#include "qenbb_blob.h"

namespace Tarnwell::network {

using apimsg::Encoding;
using apimsg::MessageProlog;
using apimsg::MessageType;
using apimsg::OptionType;

// Where the packets for a client go. Called on the network's thread.
class Outlet {
public:
    virtual ~Outlet() = default;
    virtual void sendBytes(std::string_view packets) = 0;
    virtual size_t numBytesWaiting() const { return 0; }
};

// The bytes that follow a header, and the encoding that it names.
struct Payload {
    std::string bytes = {};
    int encoding = Encoding::e_BER;

    Payload() = default;
    Payload(std::string bytes, int encoding = Encoding::e_BER) : bytes(std::move(bytes)), encoding(encoding) {}
    Payload(const qenbb::Blob& blob, int encoding);
    template <class Message>
    requires requires { Message::CLASS_NAME; }
    Payload(const Message& message, int encoding = Encoding::e_BER)
        : Payload(qenat::typeOf<Message>, &message, encoding) {}

    template <class Message>
    std::optional<Message> decode() const {
        Message message;
        return decode(qenat::typeOf<Message>, &message) ? std::optional(std::move(message)) : std::nullopt;
    }

private:
    Payload(const qenat::Type& type, const void* message, int encoding);
    bool decode(const qenat::Type& type, void* message) const;
};

// A packet as it travels. The header needn't know the length or the encoding of the payload.
std::string toBytes(MessageProlog header, const Payload& payload);

// The client at the other end of a connection. What is sent to one that has gone is dropped.
class Peer {
public:
    Peer() = default;
    Peer(int number, std::weak_ptr<Outlet> connection) : d_number(number), d_connection(std::move(connection)) {}

    int number() const { return d_number; }  // of the connection, at its server
    bool isConnected() const { return !d_connection.expired(); }

    void send(const MessageProlog& header, const Payload& payload = {}) const { sendBytes(toBytes(header, payload)); }
    void sendBytes(std::string_view packets) const;

    // How much of what was sent the socket hasn't taken yet.
    size_t numBytesWaiting() const;

    // Whether it is the same connection of the same server.
    bool operator==(const Peer& other) const { return !(*this < other) && !(other < *this); }
    bool operator<(const Peer& other) const { return d_connection.owner_before(other.d_connection); }

private:
    int d_number = 0;
    std::weak_ptr<Outlet> d_connection;
};

struct Packet {
    enum Finality { FINAL, PARTIAL };
    static constexpr int BACKEND_TIMEOUT = -2199;

    Peer peer;
    MessageProlog header;
    Payload payload;

    int messageType() const { return header.messageType(); }
    int serviceCode() const { return header.serviceCode(); }
    std::vector<int> optionTypes() const;               // in their order
    std::optional<std::string> option(int type) const;  // the data of the first one

    // A header that the client matches to this packet: it has its service code and its context id.
    MessageProlog answerHeader(int messageType, Finality finality = FINAL) const;
    void answer(int messageType, const Payload& payload = {}, Finality finality = FINAL) const {
        peer.send(answerHeader(messageType, finality), payload);
    }
    // With ERRORCOMM, and the number that says what went wrong.
    void fail(int miscValue = 0) const;
};

// Which packets are meant.
struct Filter {
    static constexpr int ANY = -1;

    int messageType = ANY;
    int serviceCode = ANY;
    int connection = ANY;
    std::function<bool(const Packet&)> condition = nullptr;  // asked on the network's thread

    bool matches(const Packet& packet) const;
};

}  // namespace Tarnwell::network
