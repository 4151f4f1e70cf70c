// What the lines of an HTTP header say.
#pragma once

#include <optional>
#include <string>

#include "qenat_type.h"

namespace Tarnwell::qirnet {

// The values are places in the list of names below: the parser finds the index of a name there and
// casts it, so both must keep the same order.
enum class HttpRequestMethod { CONNECT, DELETE, GET, HEAD, OPTIONS, POST, PUT, TRACE, PATCH };
constexpr std::array<std::string_view, 9> enumerators(HttpRequestMethod) {
    return {"CONNECT", "DELETE", "GET", "HEAD", "OPTIONS", "POST", "PUT", "TRACE", "PATCH"};
}

struct HttpHost {
    std::string name;
    std::optional<int> port;

    CAPITALIZED_ATTRIBUTES(HttpHost) = {ATTRIBUTE(name, "Name"), ATTRIBUTE(port, "Port")};

    static const qenat::Member* lookupAttributeInfo(std::string_view name);  // in any letter case; else null
};

inline const qenat::Member* HttpHost::lookupAttributeInfo(std::string_view name) {
    return qenat::lookupMemberInAnyCase(qenat::typeOf<HttpHost>, name);
}

struct RequestLineFields {
    std::string requestUri;
    int majorVersion = 0;
    int minorVersion = 0;
    // CONNECT, the first one, until a line has been parsed.
    HttpRequestMethod method{};
};

struct StatusLineFields {
    std::string reasonPhrase;
    int majorVersion = 0;
    int minorVersion = 0;
    int statusCode = 0;
};

// The optional ones stay empty for parameters that the value doesn't name.
struct ContentTypeFields {
    std::string type;
    std::string subtype;
    std::optional<std::string> charset;
    std::optional<std::string> boundary;
    std::optional<std::string> id;
    std::optional<std::string> name;
};

// In "HTTP/1.1 proxy:8080 (fast)" the protocol name is HTTP, the version 1.1 and the comment
// "(fast)", with its parentheses. Without a slash there is no name.
struct ViaFields {
    std::string protocolVersion;
    std::optional<std::string> protocolName;
    std::optional<std::string> comment;
    HttpHost receivedBy;
};

}  // namespace Tarnwell::qirnet
