// The metadata service, which tells clients the version of a service's definition and lets them download it.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "apims_messages.h"
#include "apisvsch_svcdefinition.h"
#include "network_server.h"

namespace Tarnwell::network {

// What an XML text holds; the process ends where that can't be read.
apisvsch::ServiceDefinition readDefinition(std::string_view xml);

// What the file NAME.xml of this folder holds.
const apisvsch::ServiceDefinition& definitionOf(const std::string& name);

class Metadata : public Subject {
public:
    static constexpr int CODE = 90;
    static constexpr int UNKNOWN_SERVICE = 404;  // the error code of its refusals

    explicit Metadata(Server* server);

    // Offers each service of the definition under its own version, in place of one of the same name.
    void define(const apisvsch::ServiceDefinition& definition, std::optional<int> catalogId = {});
    // Offers any bytes as the definition of a service.
    void defineBytes(const std::string& name, const std::string& version, std::string bytes);
    void undefine(const std::string& name);

    // Definitions that are longer come in several packets.
    void setChunkSize(size_t numBytes);

    // Names count without their letter case. A code is the default one, an operation's, or one for resolution.
    std::optional<apisvsch::Service> findService(std::string_view name) const;
    std::optional<apisvsch::Service> findService(int code) const;

    // What clients have asked for, out of the server's record.
    int numResolves() const { return count(apims::Request::resolveRequest); }
    int numDownloads() const { return count(apims::Request::downloadRequest); }

    // The packets that hold this selection of a request.
    static Filter requests(int selection);

private:
    struct Entry {
        apisvsch::Service service;
        std::string bytes;
        std::optional<int> catalogId;
    };

    void resolve(const Packet& packet, const std::string& name) const;
    void download(const Packet& packet, const std::string& objectName) const;
    int count(int selection) const { return static_cast<int>(d_server.received(requests(selection)).size()); }

    Server& d_server;
    std::map<std::string, Entry> d_entries;  // by the name of the object
    size_t d_chunkSize = 1 << 20;
};

}  // namespace Tarnwell::network
