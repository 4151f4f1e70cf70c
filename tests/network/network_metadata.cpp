#include "network_metadata.h"

#include <algorithm>
#include <cstdlib>
#include <iostream>

#include "qenb_stringutil.h"
#include "qutxml_decoder.h"

namespace Tarnwell::network {
namespace {

using apims::Request;
using apims::Response;

// Not the name of the service, so that a client which confuses the two is found out.
std::string objectNameOf(std::string_view serviceName) {
    std::string name(serviceName);
    qenb::StringUtil::toLower(name);
    return name + ".definition";
}

void refuse(const Packet& packet, const std::string& text) {
    Response response;
    response.make<Response::errorResponse>({Metadata::UNKNOWN_SERVICE, text});
    packet.answer(MessageType::RESPONSE, response);
}

}  // namespace

apisvsch::ServiceDefinition readDefinition(std::string_view xml) {
    apisvsch::ServiceDefinition definition;
    qutxml::Decoder decoder;
    if (decoder.decode(xml, &definition) == 0) return definition;
    std::cerr << "The simulated network can't read a definition: " << decoder.loggedMessages() << '\n';
    std::abort();
}

const apisvsch::ServiceDefinition& definitionOf(const std::string& name) {
    static const auto& definitions = *new std::map<std::string, apisvsch::ServiceDefinition>{
#include "network_definitions.inc"
    };
    return definitions.at(name);
}

Metadata::Metadata(Server* server) : d_server(*server) {
    server->serve({MessageType::REQUEST, CODE}, [this](const Packet& packet) {
        const Request request = packet.payload.decode<Request>().value_or(Request());
        switch (request.selectionId()) {
            case Request::resolveRequest:
                return resolve(packet, request.get<Request::resolveRequest>().name);
            case Request::downloadRequest:
                return download(packet, request.get<Request::downloadRequest>().objectName);
            default:
                return packet.fail();
        }
    });
    server->addCommand("services", "lists the services with their codes", [this](std::istream&, std::ostream& output) {
        for (const auto& [object, entry] : d_entries) {
            const apisvsch::Service& service = entry.service;
            output << service.name << ' ' << service.defaultServiceId.value_or(0);
            for (const apisvsch::Operation& operation : service.operation) {
                output << ", " << operation.name << ' ' << operation.serviceId.value_or(0);
            }
            output << "\n    " << service.description.value_or("") << '\n';
        }
    });
}

void Metadata::resolve(const Packet& packet, const std::string& name) const {
    const auto found = d_entries.find(objectNameOf(name));
    if (found == d_entries.end()) return refuse(packet, "No such service");
    const auto& [object, entry] = *found;
    Response response;
    response.make<Response::resolveResponse>({{{object, entry.service.version.value_or(""), 0, entry.catalogId}}});
    packet.answer(MessageType::RESPONSE, response);
}

void Metadata::download(const Packet& packet, const std::string& objectName) const {
    const auto found = d_entries.find(objectName);
    if (found == d_entries.end()) return refuse(packet, "No such object");
    const Entry& entry = found->second;
    const int numChunks = std::max(1, static_cast<int>((entry.bytes.size() + d_chunkSize - 1) / d_chunkSize));
    for (int i = 0; i < numChunks; ++i) {
        const std::string_view chunk = std::string_view(entry.bytes).substr(i * d_chunkSize, d_chunkSize);
        Response response;
        response.make<Response::downloadResponse>(
            {objectName, entry.service.version.value_or(""), {}, {1, 0, numChunks, i, {chunk.begin(), chunk.end()}}});
        packet.answer(MessageType::RESPONSE, response, i + 1 < numChunks ? Packet::PARTIAL : Packet::FINAL);
    }
}

void Metadata::define(const apisvsch::ServiceDefinition& definition, std::optional<int> catalogId) {
    const Payload encoded(definition);
    run([&] {
        for (const auto& service : definition.service) {
            d_entries[objectNameOf(service.name)] = {service, encoded.bytes, catalogId};
        }
    });
}

void Metadata::defineBytes(const std::string& name, const std::string& version, std::string bytes) {
    Entry entry{{}, std::move(bytes), {}};
    entry.service.name = name;
    entry.service.version = version;
    run([&] { d_entries[objectNameOf(name)] = std::move(entry); });
}

void Metadata::undefine(const std::string& name) {
    run([&] { d_entries.erase(objectNameOf(name)); });
}

void Metadata::setChunkSize(size_t numBytes) {
    run([&] { d_chunkSize = numBytes; });
}

std::optional<apisvsch::Service> Metadata::findService(std::string_view name) const {
    return run([&] {
        const auto found = d_entries.find(objectNameOf(name));
        return found == d_entries.end() ? std::nullopt : std::optional(found->second.service);
    });
}

std::optional<apisvsch::Service> Metadata::findService(int code) const {
    return run([&]() -> std::optional<apisvsch::Service> {
        for (const auto& [object, entry] : d_entries) {
            const apisvsch::Service& service = entry.service;
            if (service.defaultServiceId == code || service.subscriberResolutionServiceId == code ||
                service.publisherResolutionServiceId == code ||
                std::ranges::any_of(service.operation, [&](const auto& each) { return each.serviceId == code; })) {
                return service;
            }
        }
        return {};
    });
}

Filter Metadata::requests(int selection) {
    return {MessageType::REQUEST, CODE, Filter::ANY, [selection](const Packet& packet) {
                return packet.payload.decode<Request>().value_or(Request()).selectionId() == selection;
            }};
}

}  // namespace Tarnwell::network
