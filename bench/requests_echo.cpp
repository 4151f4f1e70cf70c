// Requests and their responses, with 128 bytes of payload each: from the exported function that sends to the text of
// the decoded message. Beside that hiredis, libzmq, and a bare TCP connection, which is the least that it can take.
#include <hiredis/hiredis.h>
#include <zmq.h>
#include <zrkapi.h>

#include "network_referencedata.h"
#include "requests_scenarios.h"
#include "standin.h"

using namespace Tarnwell;

namespace {

// Compares clients that send a request and check or count its echo, each against an EchoServer of
// its own. The server is given a function that takes the bytes received, appends the answer and
// returns how many bytes it has used; the one here returns everything unchanged. The clients share
// no base class: the scenario templates need only a constructor that leaves the client connected,
// send() and receive(). Responses carry no check of which request they belong to, since all
// payloads are equal.
size_t echoBytes(std::string_view requests, std::string* answers) {
    answers->append(requests);
    return requests.size();
}

// The simulated network shakes hands and opens the service.
template <bool hasOwnQueue>
class Ours {
public:
    Ours() {
        zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
        zrkapi_SessionOptions_setServerPort(options, static_cast<unsigned short>(d_server.port()));
        d_session = zrkapi_Session_create(options, nullptr, nullptr, nullptr);
        zrkapi_SessionOptions_destroy(options);
        zrkapi_Service* service = nullptr;
        require(zrkapi_Session_start(d_session) == 0 &&
                zrkapi_Session_openService(d_session, network::ReferenceData::NAME) == 0 &&
                zrkapi_Session_getService(d_session, &service, network::ReferenceData::NAME) == 0 &&
                zrkapi_Service_createRequest(service, &d_request, "Echo") == 0 &&
                zrkapi_Element_setElementString(zrkapi_Request_elements(d_request), nullptr, d_name, d_text.c_str()) ==
                    0);
        // Empties the session's queue of what starting and opening left there, so that receive()
        // finds responses and not status events.
        for (zrkapi_Event* event; zrkapi_Session_tryNextEvent(d_session, &event) == 0;) zrkapi_Event_release(event);
        // Comes last, because echoPackets answers nothing but requests: the handshake and the
        // opening of the service must be over.
        d_server.takeOver();
    }
    ~Ours() {
        zrkapi_Request_destroy(d_request);
        zrkapi_EventQueue_destroy(d_queue);
        zrkapi_Session_destroy(d_session);
    }

    void send() {
        zrkapi_CorrelationId id{};
        require(zrkapi_Session_sendRequest(d_session, d_request, &id, nullptr, hasOwnQueue ? d_queue : nullptr, nullptr,
                                           0) == 0);
    }

    // Reads only the first message of an event, so the number of calls matches the number of
    // requests only while each response comes in an event of its own.
    void receive() {
        zrkapi_Event* event = hasOwnQueue ? zrkapi_EventQueue_nextEvent(d_queue, 0) : nullptr;
        require(hasOwnQueue || zrkapi_Session_nextEvent(d_session, &event, 0) == 0);
        zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
        zrkapi_Message* message;
        zrkapi_Element* element;
        const char* text;
        require(zrkapi_MessageIterator_next(messages, &message) == 0 &&
                zrkapi_Element_getElement(zrkapi_Message_elements(message), &element, nullptr, d_name) == 0 &&
                zrkapi_Element_getValueAsString(element, &text, 0) == 0 && text == d_text);
        zrkapi_MessageIterator_destroy(messages);
        zrkapi_Event_release(event);
    }

private:
    // That leaves 122 characters, which encode to the 128 bytes that echoPackets copies from the
    // end of a request.
    const std::string d_text = PAYLOAD.substr(6);  // BER adds so much
    zrkapi_Name* const d_name = zrkapi_Name_create("text");
    // Must precede d_server, which is constructed with its port.
    const bench::StandIn d_host{nullptr};
    EchoServer d_server{echoPackets, d_host.port()};
    zrkapi_Session* d_session;
    zrkapi_Request* d_request = nullptr;
    zrkapi_EventQueue* const d_queue = zrkapi_EventQueue_create();
};

// It writes what has been appended when it has to wait for a reply.
class Hiredis {
public:
    ~Hiredis() { redisFree(d_context); }

    // This only appends to a buffer. With 1000 outstanding, the first 1000 commands leave together
    // at the first receive().
    void send() {
        const char* words[] = {"ECHO", PAYLOAD.data()};
        const size_t lengths[] = {4, PAYLOAD_LENGTH};
        require(redisAppendCommandArgv(d_context, 2, words, lengths) == REDIS_OK);
    }
    void receive() {
        void* reply = nullptr;
        require(redisGetReply(d_context, &reply) == REDIS_OK && static_cast<redisReply*>(reply)->str == PAYLOAD);
        freeReplyObject(reply);
    }

private:
    // A command is 14 bytes, then an argument of 8 + 128 = 136. The argument is already in the
    // form of a reply, so it is copied as it stands. Until all 150 bytes are there, 0 says that
    // nothing was used.
    static size_t echoArgument(std::string_view requests, std::string* answers) {
        constexpr size_t COMMAND_LENGTH = sizeof "*2\r\n$4\r\nECHO\r\n" - 1,
                         ARGUMENT_LENGTH = sizeof "$128\r\n\r\n" - 1 + PAYLOAD_LENGTH;
        if (requests.size() < COMMAND_LENGTH + ARGUMENT_LENGTH) return 0;
        answers->append(requests, COMMAND_LENGTH, ARGUMENT_LENGTH);
        return COMMAND_LENGTH + ARGUMENT_LENGTH;
    }

    EchoServer d_server{echoArgument};
    redisContext* const d_context = redisConnect("127.0.0.1", d_server.port());
};

// A dealer that gets its own greeting back takes it for that of another dealer.
class Libzmq {
public:
    Libzmq() { require(zmq_connect(d_socket, ("tcp://127.0.0.1:" + std::to_string(d_server.port())).c_str()) == 0); }
    // The socket has to be closed first, as zmq_ctx_term() blocks while one is open.
    ~Libzmq() {
        zmq_close(d_socket);
        zmq_ctx_term(d_context);
    }

    void send() { zmq_send(d_socket, PAYLOAD.data(), PAYLOAD_LENGTH, 0); }
    void receive() {
        char reply[PAYLOAD_LENGTH];
        // zmq_recv() returns the full length even of a message it cuts off, so one that is too
        // long fails here as well.
        require(zmq_recv(d_socket, reply, sizeof reply, 0) == PAYLOAD_LENGTH &&
                std::string_view(reply, sizeof reply) == PAYLOAD);
    }

private:
    EchoServer d_server{echoBytes};
    void* const d_context = zmq_ctx_new();
    void* const d_socket = zmq_socket(d_context, ZMQ_DEALER);
};

// One write for each request; a read takes all that has come.
class Tcp {
public:
    ~Tcp() { close(d_socket); }

    void send() { require(::send(d_socket, PAYLOAD.data(), PAYLOAD_LENGTH, 0) == PAYLOAD_LENGTH); }
    void receive() {
        // TCP keeps no boundaries, so a read may bring part of a response or several. After a read
        // of 300 bytes this call leaves 172, the next one 44 without reading, and the third reads
        // again. Bytes are counted, not compared.
        while (d_numUnread < PAYLOAD_LENGTH) {
            const ssize_t length = recv(d_socket, d_input, sizeof d_input, 0);
            // Zero means that the server has closed, and a negative length would wrap the unsigned
            // count.
            require(length > 0);
            d_numUnread += length;
        }
        d_numUnread -= PAYLOAD_LENGTH;
    }

private:
    EchoServer d_server{echoBytes};
    const int d_socket = connectTo(d_server.port());
    char d_input[1 << 16];
    size_t d_numUnread = 0;
};

// Runs before main(). Single requests use manual time, because oneAtATime() reports a median that
// it has worked out itself; the others are timed by the clock as a whole.
const bool s_isRegistered = [] {
    addScenario("one request at a time/ours", oneAtATime<Ours<true>>)->UseManualTime();
    addScenario("one request at a time/hiredis", oneAtATime<Hiredis>)->UseManualTime();
    addScenario("one request at a time/libzmq", oneAtATime<Libzmq>)->UseManualTime();
    addScenario("one request at a time/tcp", oneAtATime<Tcp>)->UseManualTime();
    addScenario("1000 requests outstanding/ours", manyOutstanding<Ours<false>>)->UseRealTime();
    addScenario("1000 requests outstanding/hiredis", manyOutstanding<Hiredis>)->UseRealTime();
    addScenario("1000 requests outstanding/tcp", manyOutstanding<Tcp>)->UseRealTime();
    return true;
}();

}  // namespace
