/*
 * Fills a SessionInfo from the feature lines of the peer, and writes it out either in full or as a
 * short name for the peer. addFeatures() splits the text into names and values and passes each
 * pair to addFeature(), which lists it and also copies the few names it knows into fields of their
 * own. findFeature() searches that list, while printPeer() uses the fields and the address of the
 * connection.
 */
#include "apism_sessioninfo.h"

#include <algorithm>
#include <charconv>
#include <ostream>
#include <sstream>

#include "qenat_print.h"
#include "qenb_stringutil.h"
#include "qirnet_httpheaderparser.h"
#include "qutl_log.h"

namespace Tarnwell::apism {

namespace {

using qenb::StringUtil;

constexpr int MAX_FEATURES_LENGTH = 8192;  // of a name with all that came before it

void readReportedAddress(SessionInfo* info, std::string_view value) {
    const size_t colon = value.find(':');
    int port = 0;
    if (colon != std::string_view::npos) {
        const std::string_view digits = StringUtil::ltrim(value.substr(colon + 1));
        std::from_chars(digits.data(), digits.data() + digits.size(), port);
    }
    uint32_t address = 0;
    const std::string text(value.substr(0, colon));
    if (port >= 0 && qavso::IPv4Address::parseIpAddress(&address, text.c_str()) == 0) {
        info->reportedPeerAddress = qavso::IPv4Address(address, port);
    }
}

// The known names are compared without regard to case, but the list keeps each name as the peer
// wrote it. When a name comes twice, the field has the last value, while findFeature() returns the
// first. InstanceHandleNotification can only be switched on here: a later "False" is listed but
// doesn't reset the flag.
void addFeature(SessionInfo* info, const std::string& name, std::string_view value) {
    if (StringUtil::areEqualCaseless(name, "InstanceHandleNotification")) {
        if (StringUtil::areEqualCaseless(value, "True")) info->instanceHandleNotification = true;
    } else if (StringUtil::areEqualCaseless(name, "HOSTNAME")) {
        info->reportedHostname = value;
    } else if (StringUtil::areEqualCaseless(name, "TASKNAME")) {
        info->reportedTaskname = value;
    } else if (StringUtil::areEqualCaseless(name, "HOSTIPPORT")) {
        readReportedAddress(info, value);
    }
    info->features.emplace_back(name, value);
}

std::string toText(const qavso::IPv4Address& address) {
    char text[qavso::IPv4Address::IP_TEXT_SIZE];
    address.formatIpAddress(text);
    return text;
}

void printSchemes(std::ostream& stream, const char* name, uint32_t schemes) {
    if (schemes == 0) return;
    stream << ' ' << name << " = [";
    for (int id = 0; id < 32; ++id) {
        // The shift binds tighter than the &, so this tests bit id: schemes = 3 prints the schemes
        // 0 and 1.
        if (schemes >> id & 1) stream << ' ' << apimsg::Compression::toString(id);
    }
    stream << " ]";
}

}  // namespace

// Case matters here, unlike in addFeature(): "hostname" as sent isn't found as "HOSTNAME". The
// pointer leads into the vector, so adding features may invalidate it.
const std::string* SessionInfo::findFeature(std::string_view name) const {
    const auto feature =
        std::find_if(features.begin(), features.end(), [=](const auto& candidate) { return candidate.first == name; });
    return feature == features.end() ? nullptr : &feature->second;
}

std::ostream& operator<<(std::ostream& stream, const SessionInfo& info) {
    stream << "Application Version = " << info.applicationVersion << " Protocol Version = " << info.protocolVersion
           << " Alive Interval =  " << info.aliveInterval << " ASID = " << info.asid
           << " Serial Number = " << info.serialNumber << " Product Type = " << info.productType
           << " Connection Type = " << info.connectionType << " SID = " << info.sid << " SID Type = " << info.sidType
           << " Cust Number = " << info.custNumber << " Firm Number = " << info.firmNumber
           << " Sales Region = " << info.salesRegion << " IsKVA = " << (info.isKva ? "Yes" : "No")
           << " AuthorizationId = " << info.authorizationId << " Local Address = " << info.localAddress
           << " Peer Address = " << info.peerAddress;
    if (info.reportedPeerAddress) stream << " Reported Peer Address = " << *info.reportedPeerAddress;
    if (info.reportedHostname) stream << " Reported Hostname = " << *info.reportedHostname;
    if (info.reportedTaskname) stream << " Reported Taskname = " << *info.reportedTaskname;
    stream << " Pid = " << info.pid << " UserAgentInfo = " << info.userAgentInfo;
    if (info.identification) stream << " Identification = " << qenat::printed(*info.identification);
    for (const auto& [name, value] : info.features) stream << ' ' << name << " = " << value;
    // Of the instance handle only the size is written, not the bytes.
    stream << " instanceHandleSize = " << info.instanceHandle.size()
           << " instanceHandleNotification = " << int{info.instanceHandleNotification}
           << " authorizationState = " << info.authorizationState;
    if (!info.negotiatedCipher.empty()) stream << " negotiatedCipher = " << info.negotiatedCipher;
    printSchemes(stream, "compressionSchemesAsked", info.compressionSchemesAsked);
    printSchemes(stream, "compressionSchemesGranted", info.compressionSchemesGranted);
    return stream << " compressionUsed = " << apimsg::Compression::toString(info.compressionUsed);
}

// Adds to what info already has, so it can be called again with more text. The loop ends when
// either parser fails, which is also how it ends at the end of the text; a last line without CR LF
// therefore isn't counted.
int SessionInfoUtil::addFeatures(SessionInfo* info, std::string_view text) {
    ZRK_LOG_CATEGORY("apism_SessionInfoUtil::addFeatures");
    using Parser = qirnet::HttpHeaderParser;

    std::stringbuf input{std::string(text)};
    std::string name, rawValue;
    int numConsumed = 0;
    int numFeatures = 0;
    while (Parser::parseFieldName(&name, &input, &numConsumed, MAX_FEATURES_LENGTH) == 0 &&
           Parser::parseFieldValue(&rawValue, &input, &numConsumed, MAX_FEATURES_LENGTH) == 0) {
        ZRK_LOG(TRACE) << "addFeature(" << name << ", " << rawValue << ")";
        // A line without a value is skipped but doesn't end the reading: "A:", CR LF, "B:2", CR LF
        // gives one feature, B.
        if (rawValue.empty()) {
            ZRK_LOG(ERROR) << "ValueLength is zero for name " << name;
            continue;
        }
        addFeature(info, name, StringUtil::trim(rawValue));
        ++numFeatures;
    }
    return numFeatures;
}

void SessionInfoUtil::printPeer(std::ostream& stream, const SessionInfo& info, std::string_view hostname) {
    // Gives the loopback address and each spelling of localhost one form, so that the comparisons
    // below see them as equal. Other names stay as they are and are compared with their case.
    const auto simplify = [](std::string_view host) {
        return host == "127.0.0.1" || StringUtil::areEqualCaseless(host, "localhost") ? std::string("localhost")
                                                                                      : std::string(host);
    };
    const std::string address = simplify(toText(info.peerAddress));
    const std::string name = hostname.empty() ? address : simplify(hostname);
    const std::string reportedHost = simplify(info.reportedHostname.value_or(""));

    stream << name;
    if (address != name) stream << '/' << address;
    if (!reportedHost.empty() && reportedHost != name && reportedHost != address) stream << '/' << reportedHost;
    stream << ':' << info.peerAddress.port();
    if (info.reportedTaskname && !info.reportedTaskname->empty()) stream << ':' << *info.reportedTaskname;
}

}  // namespace Tarnwell::apism
