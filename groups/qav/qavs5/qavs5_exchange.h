// What a client and a SOCKS5 proxy say to each other until the proxy has connected to a destination: RFC 1928, and
// RFC 1929 for the user's name. Without the socket: the user of an Exchange sends its requests and gives it the
// answers.
#pragma once

#include <string_view>
#include <utility>

#include "qavs5_networkdescription.h"

namespace Tarnwell::qavs5 {

class Exchange {
public:
    enum Failure {
        e_NONE,
        e_CONNECT_TO_SOCKS_SERVER,
        e_METHOD_REQUEST_WRITE,
        e_REGISTER_READ,
        e_METHOD_RESPONSE_READ,
        e_UNSUPPORTED_METHOD,
        e_CONNECT_REQUEST_WRITE,
        e_CONNECT_RESPONSE_READ,
        e_CONNECT_SOCKS_SERVER_FAILURE,  // the first of the proxy's reasons 1 to 8
        e_CONNECT_OTHER = 16,            // any other reason
        e_AUTHENTICATION,
        e_TIMED_OUT
    };

    struct Outcome {
        int failure = e_NONE;
        std::string description;
    };

    static constexpr size_t MAX_TEXT = 255;             // of a name, as its length is one byte
    static constexpr size_t MAX_ANSWER = MAX_TEXT + 2;  // a name and a port

    // Offers the user's name only where there is one. The version is that of the proxy's last answer.
    explicit Exchange(const qavso::Endpoint& destination, const Credentials& credentials = {},
                      bool checksVersion = true);

    std::string takeRequest() { return std::exchange(d_request, {}); }  // to be sent now, unless it is empty
    void failToSend();
    const std::string& logText() const { return d_logText; }  // of the request for the connection; empty before that

    // What the answer still lacks; 0 when the exchange is over. Bytes behind it are the destination's.
    size_t numWanted() const { return d_answerLength - d_answer.size(); }
    void receive(std::string_view bytes);  // no more than wanted
    void failToReceive(int result);

    const Outcome& outcome() const { return d_outcome; }  // when the exchange is over

private:
    enum Step { METHOD, AUTHENTICATION, REPLY, NAME_LENGTH, ADDRESS };

    void ask(std::string request, Step step, size_t answerLength);
    void await(Step step, size_t answerLength);
    void end(int failure, std::string description);

    void authenticate();
    void requestConnection();
    void onMethod(unsigned char method);
    void onReply();

    const qavso::Endpoint d_destination;
    const Credentials d_credentials;
    const bool d_checksVersion;
    Step d_step = METHOD;
    std::string d_request;
    std::string d_logText;
    std::string d_answer;
    size_t d_answerLength = 0;
    Outcome d_outcome;
};

}  // namespace Tarnwell::qavs5
