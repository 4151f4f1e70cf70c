// Header options that carry a message of their own, in BER.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "qenat_type.h"

namespace Tarnwell::apimsg {

struct DesktopIdentity {
    int uuid = 0;
    int sid = 0;
    int serialNumber = 0;
    int tuid = 0;
    std::optional<int> primarySerialNumber;
    std::optional<int> primaryTuid;

    ATTRIBUTES(DesktopIdentity) = {ATTRIBUTE(uuid, MAY_LACK),         ATTRIBUTE(sid, MAY_LACK),
                                   ATTRIBUTE(serialNumber, MAY_LACK), ATTRIBUTE(tuid, MAY_LACK),
                                   ATTRIBUTE(primarySerialNumber),    ATTRIBUTE(primaryTuid)};
};

struct ServerIdentity {
    int asid = 0;
    int asidSN = 0;

    ATTRIBUTES(ServerIdentity) = {ATTRIBUTE(asid, MAY_LACK), ATTRIBUTE(asidSN, MAY_LACK)};
};

struct FanoutNodeIdentity {
    std::string hostName;

    ATTRIBUTES(FanoutNodeIdentity) = {ATTRIBUTE(hostName, MAY_LACK)};
};

struct ProductSpecific : qenat::Choice<DesktopIdentity, ServerIdentity, FanoutNodeIdentity> {
    enum { desktopIdentity, serverIdentity, fanoutNodeIdentity };

    SELECTIONS(ProductSpecific) = {SELECTION(desktopIdentity), SELECTION(serverIdentity),
                                   SELECTION(fanoutNodeIdentity)};
};

struct Version {
    int major = 0;
    int minor = 0;
    int patch = 0;
    int build = 0;

    ATTRIBUTES(Version) = {ATTRIBUTE(major), ATTRIBUTE(minor), ATTRIBUTE(patch), ATTRIBUTE(build)};
};

struct CreatorInfo {
    std::string instanceName;
    std::string hostName;

    ATTRIBUTES(CreatorInfo) = {ATTRIBUTE(instanceName, MAY_LACK), ATTRIBUTE(hostName, MAY_LACK)};
};

enum class Reserved1 { UNKNOWN };
constexpr std::array<std::string_view, 1> enumerators(Reserved1) { return {"unknown"}; }

struct IdentificationOption {  // of PROTOCOL_OPTION_IDENTIFICATION: who has sent the message
    unsigned int peerAddr = 0;
    unsigned short peerPort = 0;
    int firmNumber = 0;
    int customerNumber = 0;
    int meteringUserType = 0;
    int productType = -1;
    ProductSpecific productSpecific;
    std::optional<std::string> taskName;
    std::optional<Version> appVersion;
    unsigned int reserved1 = 0;
    Reserved1 reserved2{};
    std::optional<CreatorInfo> creator;

    ATTRIBUTES(IdentificationOption) = {ATTRIBUTE(peerAddr, MAY_LACK),
                                        ATTRIBUTE(peerPort, MAY_LACK),
                                        ATTRIBUTE(firmNumber, MAY_LACK),
                                        ATTRIBUTE(customerNumber, MAY_LACK),
                                        ATTRIBUTE(meteringUserType, MAY_LACK),
                                        ATTRIBUTE(productType, MAY_LACK),
                                        ATTRIBUTE(productSpecific),
                                        ATTRIBUTE(taskName),
                                        ATTRIBUTE(appVersion),
                                        ATTRIBUTE(reserved1, MAY_LACK),
                                        ATTRIBUTE(reserved2, MAY_LACK),
                                        ATTRIBUTE(creator)};
};

struct ServiceIdentificationOption {  // of PROTOCOL_OPTION_SVC_IDENTIFICATION
    int catalogId = 0;
    std::optional<int> permissionId;

    ATTRIBUTES(ServiceIdentificationOption) = {ATTRIBUTE(catalogId), ATTRIBUTE(permissionId)};
};

struct ApiKeyOption {  // of PROTOCOL_OPTION_API_KEY
    std::string key;

    ATTRIBUTES(ApiKeyOption) = {ATTRIBUTE(key, PRINTS_LENGTH)};
};

struct MessageOptionTaskInfo {
    std::string machine;
    std::string taskName;
    int processId = 0;

    ATTRIBUTES(MessageOptionTaskInfo) = {ATTRIBUTE(machine, "Machine"), ATTRIBUTE(taskName, "TaskName"),
                                         ATTRIBUTE(processId, "ProcessId")};
};

struct MessageOptionHostInfo {
    std::string host;
    int port = 0;

    ATTRIBUTES(MessageOptionHostInfo) = {ATTRIBUTE(host, "Host"), ATTRIBUTE(port, "Port")};
};

using MessageOptionFailoverReason = qenat::Customized<int, qenat::isWithin<0, 3>>;

struct MessageOptionFailoverInfo {
    MessageOptionTaskInfo originator;
    MessageOptionHostInfo previousHost;
    MessageOptionFailoverReason reason;

    ATTRIBUTES(MessageOptionFailoverInfo) = {ATTRIBUTE(originator), ATTRIBUTE(previousHost), ATTRIBUTE(reason)};
};

}  // namespace Tarnwell::apimsg
