// Messages of the configuration service, and the playlist that it hands out: the servers of a leased line.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "qenat_type.h"

namespace Tarnwell::a_cfgrelaymsg {

// ---- The playlist, an XML document in the first file of a platform's configuration

struct Host {
    std::string name;
    std::string hostname;
    unsigned short port = 0;
    int priority = 0;  // the lowest is the best

    ATTRIBUTES(Host) = {ATTRIBUTE(name, "Name"), ATTRIBUTE(hostname, "Hostname"), ATTRIBUTE(port, "Port"),
                        ATTRIBUTE(priority, "Priority")};
};

struct HostGroup {
    std::vector<Host> host;
    int maxNumConnections = -1;  // negative: no limit

    ATTRIBUTES(HostGroup) = {ATTRIBUTE(host, "Host"), ATTRIBUTE(maxNumConnections, "MaxNumConnections")};
};

struct Configuration {
    std::vector<HostGroup> playlist;
    std::string playlistId;
    std::string source;

    ATTRIBUTES(Configuration) = {ATTRIBUTE(playlist, "Playlist"), ATTRIBUTE(playlistId, "PlaylistId"),
                                 ATTRIBUTE(source, "Source")};
};

// ---- Requests

struct Reserved {
    NO_ATTRIBUTES(Reserved);
};

struct GetAFNSRequest {
    std::optional<int> nodeSiteId;

    ATTRIBUTES(GetAFNSRequest) = {ATTRIBUTE(nodeSiteId)};
};

struct GetPlatformConfigRequest {
    std::string taskname;
    std::string hostinfo;
    std::string platfver;
    std::string hostname;
    std::string osLabel;
    std::string clientconfig;

    ATTRIBUTES(GetPlatformConfigRequest) = {ATTRIBUTE(taskname), ATTRIBUTE(hostinfo), ATTRIBUTE(platfver),
                                            ATTRIBUTE(hostname), ATTRIBUTE(osLabel),  ATTRIBUTE(clientconfig)};
};

struct HostPort {
    std::string host;
    unsigned short port = 0;

    ATTRIBUTES(HostPort) = {ATTRIBUTE(host), ATTRIBUTE(port)};
};

struct GetDesktopConfigRequest {
    std::string product;
    std::string applicationVersion;
    std::string translatedIpaddress;
    int serialnum = 0;
    int nodeid = 0;
    std::vector<HostPort> socks5servers;
    bool dmz = false;
    bool brin = false;

    ATTRIBUTES(GetDesktopConfigRequest) = {ATTRIBUTE(product),
                                           ATTRIBUTE(applicationVersion),
                                           ATTRIBUTE(translatedIpaddress),
                                           ATTRIBUTE(serialnum),
                                           ATTRIBUTE(nodeid),
                                           ATTRIBUTE(socks5servers),
                                           ATTRIBUTE(dmz),
                                           ATTRIBUTE(brin)};
};

struct TestConfigRequest {
    std::string product;
    std::string applicationVersion;
    std::string translatedIpaddress;
    int serialnum = 0;
    int nodeid = 0;
    std::vector<HostPort> socks5servers;
    bool dmz = false;
    bool brin = false;

    ATTRIBUTES(TestConfigRequest) = {ATTRIBUTE(product),
                                     ATTRIBUTE(applicationVersion),
                                     ATTRIBUTE(translatedIpaddress),
                                     ATTRIBUTE(serialnum),
                                     ATTRIBUTE(nodeid),
                                     ATTRIBUTE(socks5servers),
                                     ATTRIBUTE(dmz),
                                     ATTRIBUTE(brin)};
};

struct Request : qenat::Choice<GetAFNSRequest, Reserved, Reserved, Reserved, GetPlatformConfigRequest,
                               GetDesktopConfigRequest, TestConfigRequest> {
    enum { getAFNS, reserved1, reserved2, reserved3, getPlatformConfig, getDesktopConfig, testConfig };

    SELECTIONS(Request) = {SELECTION(getAFNS, "GetAFNS"),
                           SELECTION(reserved1),
                           SELECTION(reserved2),
                           SELECTION(reserved3),
                           SELECTION(getPlatformConfig, "GetPlatformConfig"),
                           SELECTION(getDesktopConfig, "GetDesktopConfig"),
                           SELECTION(testConfig, "TestConfig")};
};

// ---- Responses

enum class Area { UNKNOWN, AREA1, AREA2, AREA3, AREA4, AREA5, AREA6, AREA7, APIDM, APIBET, APIALP, AREAA, DEV };
constexpr std::array<std::string_view, 13> enumerators(Area) {
    return {"UNKNOWN", "AREA1", "AREA2",  "AREA3",  "AREA4", "AREA5", "AREA6",
            "AREA7",   "APIDM", "APIBET", "APIALP", "AREAA", "DEV"};
}

struct AFNNode {
    std::string afnLocalIP;
    int afnId = 0;
    std::string afnName;
    Area afnArea = Area::UNKNOWN;
    int nodeSiteId = 0;
    std::string city;

    ATTRIBUTES(AFNNode) = {ATTRIBUTE(afnLocalIP), ATTRIBUTE(afnId),      ATTRIBUTE(afnName),
                           ATTRIBUTE(afnArea),    ATTRIBUTE(nodeSiteId), ATTRIBUTE(city)};
};

struct AFNSResponse {
    std::vector<AFNNode> afnNodes;

    ATTRIBUTES(AFNSResponse) = {ATTRIBUTE(afnNodes)};
};

struct ConfigFile {
    std::string name;
    std::string body;

    ATTRIBUTES(ConfigFile) = {ATTRIBUTE(name), ATTRIBUTE(body)};
};

struct PlatformConfigResponse {
    std::string conf;
    std::vector<ConfigFile> files;

    ATTRIBUTES(PlatformConfigResponse) = {ATTRIBUTE(conf), ATTRIBUTE(files)};
};

struct ErrorResponse {
    int errorCode = 0;
    std::string errorMsg;

    ATTRIBUTES(ErrorResponse) = {ATTRIBUTE(errorCode), ATTRIBUTE(errorMsg)};
};

struct DesktopConfigResponse {
    std::string body;

    ATTRIBUTES(DesktopConfigResponse) = {ATTRIBUTE(body)};
};

struct Hostinfo {
    int type = 0;
    int conn = 0;
    int priority = 0;
    std::string name;
    std::string host;
    unsigned short port = 0;

    ATTRIBUTES(Hostinfo) = {ATTRIBUTE(type), ATTRIBUTE(conn), ATTRIBUTE(priority),
                            ATTRIBUTE(name), ATTRIBUTE(host), ATTRIBUTE(port)};
};

struct TestConfigResponse {
    std::string body;
    std::vector<Hostinfo> hosts;
    std::string product;
    std::string applicationVersion;
    std::string translatedIpaddress;
    int serialnum = 0;
    int processingTime = 0;
    int64_t timestamp = 0;
    bool brin = false;

    ATTRIBUTES(TestConfigResponse) = {ATTRIBUTE(body),
                                      ATTRIBUTE(hosts),
                                      ATTRIBUTE(product),
                                      ATTRIBUTE(applicationVersion),
                                      ATTRIBUTE(translatedIpaddress),
                                      ATTRIBUTE(serialnum),
                                      ATTRIBUTE(processingTime),
                                      ATTRIBUTE(timestamp),
                                      ATTRIBUTE(brin)};
};

struct Response : qenat::Choice<AFNSResponse, Reserved, Reserved, Reserved, PlatformConfigResponse, ErrorResponse,
                                DesktopConfigResponse, TestConfigResponse> {
    enum { afns, reserved1, reserved2, reserved3, platformConfig, error, desktopConfig, testConfig };

    SELECTIONS(Response) = {SELECTION(afns, "AFNS"),
                            SELECTION(reserved1),
                            SELECTION(reserved2),
                            SELECTION(reserved3),
                            SELECTION(platformConfig, "PlatformConfig"),
                            SELECTION(error, "Error"),
                            SELECTION(desktopConfig, "DesktopConfig"),
                            SELECTION(testConfig, "TestConfig")};
};

}  // namespace Tarnwell::a_cfgrelaymsg
