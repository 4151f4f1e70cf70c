/*
 * Takes the client's side of a SOCKS5 negotiation from step to step. The constructor prepares the
 * first request; receive() gathers bytes until the awaited answer is whole and then acts on
 * d_step, which leads to the next request through ask(), to a further wait through await(), or to
 * the outcome through end(). A request and the step of its answer are set together, so d_step also
 * tells which failure to report when sending or receiving breaks off.
 */
#include "qavs5_exchange.h"

#include <iterator>

#include "qors_bigendian.h"

namespace Tarnwell::qavs5 {

namespace {

constexpr char VERSION = 5;
constexpr char CONNECT = 1;
enum Method : unsigned char { NO_AUTHENTICATION = 0, USERNAME = 2, NONE_ACCEPTABLE = 0xff };
constexpr char IPV4 = 1, DOMAIN_NAME = 3, IPV6 = 4;  // types of addresses

constexpr const char* CANNOT_NEGOTIATE = "Unable to negotiate.";
constexpr const char* REPLY_PREFIX = "connect response: ";
// Indexed by the reply's second byte, so the order is fixed: 5 is "connection refused".
constexpr const char* REASONS[] = {
    "request granted",           "general failure",    "connection not allowed", "network unreachable",
    "host unreachable",          "connection refused", "time to live expired",   "cmd protocol not supported",
    "address type not supported"};

// The constructor has refused texts over 255 bytes; at 256 the length byte would wrap to 0. An
// empty text becomes a single zero byte.
std::string withLength(const std::string& text) { return static_cast<char>(text.size()) + text; }

}  // namespace

Exchange::Exchange(const qavso::Endpoint& destination, const Credentials& credentials, bool checksVersion)
    : d_destination(destination), d_credentials(credentials), d_checksVersion(checksVersion) {
    if (destination.hostname.size() > MAX_TEXT || credentials.username.size() > MAX_TEXT ||
        credentials.password.size() > MAX_TEXT) {
        end(e_CONNECT_REQUEST_WRITE, CANNOT_NEGOTIATE);
    } else if (credentials.username.empty()) {
        ask({VERSION, 1, NO_AUTHENTICATION}, METHOD, 2);
    } else {
        ask({VERSION, 2, NO_AUTHENTICATION, USERNAME}, METHOD, 2);
    }
}

void Exchange::ask(std::string request, Step step, size_t answerLength) {
    d_request = std::move(request);
    await(step, answerLength);
}

void Exchange::await(Step step, size_t answerLength) {
    d_step = step;
    d_answer.clear();
    d_answerLength = answerLength;
}

void Exchange::end(int failure, std::string description) {
    // Keeps the step, but with no answer awaited numWanted() is 0, which is how the caller learns
    // that the exchange is over.
    await(d_step, 0);
    d_outcome = {failure, std::move(description)};
}

void Exchange::receive(std::string_view bytes) {
    d_answer += bytes;
    if (numWanted() != 0) return;
    // Unsigned, so that a name length such as 200 doesn't turn negative. Until the exchange is
    // over there is a last byte, as each awaited length is at least 1.
    const auto last = static_cast<unsigned char>(d_answer.back());
    switch (d_step) {
        case METHOD:
            return onMethod(last);
        case AUTHENTICATION:
            return last == 0 ? requestConnection() : end(e_AUTHENTICATION, "authentication rejected");
        case REPLY:
            return onReply();
        case NAME_LENGTH:
            // The name and two bytes of port: length 4 gives 6, and 255 gives 257, which is
            // MAX_ANSWER.
            return await(ADDRESS, last + 2U);
        case ADDRESS:
            return end(e_NONE, std::string(REPLY_PREFIX) + "status: " + REASONS[0]);
    }
}

void Exchange::onMethod(unsigned char method) {
    switch (method) {
        case NO_AUTHENTICATION:
            return requestConnection();
        case USERNAME:
            // A proxy may pick this method without having been offered it; there is no name to
            // send then.
            if (!d_credentials.username.empty()) return authenticate();
            return end(e_UNSUPPORTED_METHOD,
                       "Got authentication request when we did not offer authentication as an option, closing");
        case NONE_ACCEPTABLE:
            return end(e_UNSUPPORTED_METHOD, "proxy server rejected all authentication methods");
        default:
            return end(e_UNSUPPORTED_METHOD, "unknown response " + std::to_string(method) + " from proxy server");
    }
}

void Exchange::authenticate() {
    constexpr char version = 1;
    // A char in front of a string is prepended as one byte: user "a" with an empty password gives
    // 1, 1, 'a', 0.
    ask(version + withLength(d_credentials.username) + withLength(d_credentials.password), AUTHENTICATION, 2);
}

void Exchange::requestConnection() {
    std::string request{VERSION, CONNECT, 0};
    char port[2];
    qors::storeBigEndian<uint16_t>(port, static_cast<uint16_t>(d_destination.port));
    // Whatever parses as an IPv4 address goes as four bytes, even the short "10.1", which becomes
    // 10.0.0.1. Any other name is left for the proxy to resolve.
    if (qavso::IPv4Address address(0, d_destination.port); address.setIpAddress(d_destination.hostname.c_str())) {
        char text[qavso::IPv4Address::ADDRESS_AND_PORT_TEXT_SIZE];
        address.formatAddressAndPort(text);
        d_logText = std::string("request connection to IPv4 ") + text;
        const uint32_t bytes = address.address();
        request += IPV4;
        // Copied as it lies in memory, so address() has to be in network byte order already.
        request.append(reinterpret_cast<const char*>(&bytes), sizeof bytes);
    } else {
        d_logText = "request connection to domainname ";
        d_destination.appendTo(&d_logText);
        request += DOMAIN_NAME + withLength(d_destination.hostname);
    }
    // Only the first four bytes of the answer can be awaited yet; the type in the last of them
    // decides how much follows.
    ask(request.append(port, sizeof port), REPLY, 4);
}

// The address from which the proxy connects follows, and is of no use. A refusal doesn't wait for it.
void Exchange::onReply() {
    const std::string prefix = REPLY_PREFIX;
    const char version = d_answer[0], addressType = d_answer[3];
    const auto reason = static_cast<unsigned char>(d_answer[1]);
    if (d_checksVersion && version != VERSION) {
        return end(e_CONNECT_RESPONSE_READ, prefix + "invalid SOCK version, expected 5, got " + version);
    }
    if (reason >= std::size(REASONS)) {
        return end(e_CONNECT_OTHER, prefix + "status: unknown = " + static_cast<char>(reason));
    }
    if (reason != 0) {
        // Reasons 1 to 8 become failures 8 to 15: 5 gives 8 + 5 - 1 = 12.
        return end(e_CONNECT_SOCKS_SERVER_FAILURE + reason - 1, prefix + "status: " + REASONS[reason]);
    }
    switch (addressType) {
        case IPV4:
            return await(ADDRESS, 4 + 2);
        case IPV6:
            return await(ADDRESS, 16 + 2);
        case DOMAIN_NAME:
            return await(NAME_LENGTH, 1);
        default:
            return end(e_CONNECT_RESPONSE_READ, prefix + "received invalid address type: " + addressType);
    }
}

void Exchange::failToSend() {
    if (d_step == METHOD) return end(e_METHOD_REQUEST_WRITE, CANNOT_NEGOTIATE);
    if (d_step == AUTHENTICATION) return end(e_AUTHENTICATION, "error writing username/password");
    end(e_CONNECT_REQUEST_WRITE, "error writing connection request");
}

void Exchange::failToReceive(int result) {
    const std::string prefix = REPLY_PREFIX, number = std::to_string(result);
    switch (d_step) {
        case METHOD:
            return end(e_METHOD_RESPONSE_READ, "error reading method response, rc " + number);
        case AUTHENTICATION:
            return end(e_AUTHENTICATION, "error reading authentication response");
        case REPLY:
            return end(e_CONNECT_RESPONSE_READ, prefix + "error reading: " + number);
        case NAME_LENGTH:
            return end(e_CONNECT_RESPONSE_READ, prefix + "error reading domainname length: " + number);
        case ADDRESS:
            // The text is built before end() sets d_answerLength to 0.
            return end(e_CONNECT_RESPONSE_READ, prefix + "error reading bound address, expected " +
                                                    std::to_string(d_answerLength) + ", got " + number);
    }
}

}  // namespace Tarnwell::qavs5
