// Answers that a test can put in place of a subject's:
//
//     server.serve({MessageType::REQUEST, code}, failWith(Packet::BACKEND_TIMEOUT), 1);
//
// For none there is ignore, and for a late one Server::hold().
#pragma once

#include <cstdint>

#include "network_server.h"

namespace Tarnwell::network {

// As a response of the type that belongs to the request's.
inline Handler answerWith(Payload payload, Packet::Finality finality = Packet::FINAL) {
    return [=](const Packet& packet) { packet.answer(packet.messageType() + 1, payload, finality); };
}

inline Handler failWith(int miscValue) {
    return [=](const Packet& packet) { packet.fail(miscValue); };
}

// Tells the client to ask that code, with this payload.
inline Handler resubmitTo(int serviceCode, Payload payload, uint32_t timeout) {
    return [=](const Packet& packet) {
        MessageProlog header = packet.answerHeader(MessageType::RESUBMIT);
        header.setServiceCode(serviceCode);
        (void)header.addOption(OptionType::PROTOCOL_OPTION_TIMEOUT, timeout);
        packet.peer.send(header, payload);
    };
}

}  // namespace Tarnwell::network
