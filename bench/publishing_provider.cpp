#include "publishing_provider.h"

#include <fcntl.h>
#include <zmq.h>

#include <cstdio>
#include <cstring>
#include <future>

#include "network_metadata.h"
#include "network_providers.h"
#include "publishing.pb.h"

namespace bench {
namespace {

using namespace Tarnwell;

constexpr int QUOTE_CODE = 800;
constexpr const char* DEFINITION = R"(<definition>
  <service name="//bench/quotes" version="1.0.0.0">
    <event name="Quote" eventType="Quote"><eventId>1</eventId></event>
    <defaultServiceId>800</defaultServiceId>
    <resolutionService/>
  </service>
  <schema><sequenceType name="Quote">
    <element name="bid" id="1" type="Float64"/><element name="ask" id="2" type="Float64"/>
    <element name="last" id="3" type="Float64"/><element name="open" id="4" type="Float64"/>
    <element name="high" id="5" type="Float64"/><element name="low" id="6" type="Float64"/>
    <element name="volume" id="7" type="Int64"/><element name="sequence" id="8" type="Int64"/>
    <element name="size" id="9" type="Int32"/><element name="venue" id="10" type="String"/>
  </sequenceType></schema>
</definition>)";

enum Element { VOLUME = 6, SEQUENCE, SIZE, VENUE, QUOTE, NUM_NAMES };  // behind the six prices

struct Names {
    const char* texts[NUM_NAMES];
    zrkapi_Name* handles[NUM_NAMES];
};

const Names byText{{"bid", "ask", "last", "open", "high", "low", "volume", "sequence", "size", "venue", "Quote"}, {}};
const Names byHandle = [] {
    Names names{};
    std::ranges::transform(byText.texts, names.handles, zrkapi_Name_create);
    return names;
}();

}  // namespace

void check(int code) {
    if (code == 0) return;
    std::fprintf(stderr, "%s\n", zrkapi_getLastErrorDescription(code));
    std::abort();
}

std::string quoteTopic(int number) { return QUOTE_SERVICE + ("/" + std::to_string(number)); }

void defineQuotes(network::Server& server) {
    server.subject<network::Metadata>().define(network::readDefinition(DEFINITION));
}

void appendPeerQuote(std::string* buffer, int64_t number) {
    PublishedQuote quote;
    quote.set_bid(100.25);
    quote.set_ask(101.25);
    quote.set_last(102.25);
    quote.set_open(103.25);
    quote.set_high(104.25);
    quote.set_low(105.25);
    quote.set_volume(1'000'000);
    quote.set_sequence(number);
    quote.set_size(300);
    quote.set_venue("NORTH");
    quote.AppendToString(buffer);
}

int bindToAnyPort(void* socket) {
    char address[100];
    size_t length = sizeof address;
    if (zmq_bind(socket, "tcp://127.0.0.1:*") || zmq_getsockopt(socket, ZMQ_LAST_ENDPOINT, address, &length))
        std::abort();
    return std::atoi(std::strrchr(address, ':') + 1);
}

void connectToPort(void* socket, int port) {
    if (zmq_connect(socket, ("tcp://127.0.0.1:" + std::to_string(port)).c_str()) != 0) std::abort();
}

void Intake::readAll(int socket) {
    std::vector<char> buffer(256 << 10);
    fcntl(socket, F_SETFL, 0);  // blocking
    for (isReading = true;;) {
        const ssize_t length = recv(socket, buffer.data(), buffer.size(), 0);
        if (length == 0 || (length < 0 && errno != EINTR)) return;
        lastReadAtNs = nowNs();
        numBytes += std::max<ssize_t>(length, 0);
    }
}

void Intake::await(int64_t total) const {
    while (!isReading || numBytes < total) usleep(20);
}

Sink::Sink(int numTopics)
    : d_server(defineQuotes, [&](network::Server& server) {
          auto& providers = server.subject<network::Providers>();
          for (int i = 0; i < numTopics; ++i) {
              std::promise<void> isAnswered;
              providers.subscribe(providers.awaitRegistration(QUOTE_CODE), {quoteTopic(i)}, 0,
                                  [&](const network::Packet*) { isAnswered.set_value(); });
              isAnswered.get_future().wait();
          }
          StandIn::takeOver(server, [&](int socket) { intake->readAll(socket); });
      }) {}

Provider::Provider(const std::vector<unsigned short>& ports, int numTopics) {
    zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
    for (size_t i = 0; i < ports.size(); ++i)
        check(zrkapi_SessionOptions_setServerAddress(options, "127.0.0.1", ports[i], i));
    check(zrkapi_SessionOptions_setKeepAliveEnabled(options, 0));
    const auto drop = [](zrkapi_Event* event, zrkapi_ProviderSession*, void*) { zrkapi_Event_release(event); };
    d_session = zrkapi_ProviderSession_create(options, drop, nullptr, nullptr);
    zrkapi_SessionOptions_destroy(options);
    check(zrkapi_ProviderSession_start(d_session));

    zrkapi_TopicList* const list = zrkapi_TopicList_create(nullptr);
    const zrkapi_CorrelationId unset{};
    for (int i = 0; i < numTopics; ++i) check(zrkapi_TopicList_add(list, quoteTopic(i).c_str(), &unset));
    check(zrkapi_ProviderSession_createTopics(d_session, list, ZRKAPI_RESOLVEMODE_AUTO_REGISTER_SERVICES, nullptr));
    for (int i = 0; i < numTopics; ++i) {
        zrkapi_Message* created;
        check(zrkapi_TopicList_messageAt(list, &created, i));
        check(zrkapi_ProviderSession_getTopic(d_session, created, &d_topics.emplace_back()));
    }
    zrkapi_TopicList_destroy(list);
    d_service = zrkapi_Topic_service(d_topics.at(0));
}

Provider::~Provider() {
    for (zrkapi_Topic* topic : d_topics) zrkapi_Topic_destroy(topic);
    zrkapi_ProviderSession_destroy(d_session);
}

zrkapi_Event* Provider::makeEvent(int topic, int numTicks, int64_t number, Naming naming) const {
    const auto& [texts, handles] = naming == BY_TEXT ? byText : byHandle;
    zrkapi_Event* event;
    int rc = zrkapi_Service_createPublishEvent(d_service, &event);
    zrkapi_EventFormatter* const formatter = zrkapi_EventFormatter_create(event);
    for (int tick = 0; tick < numTicks; ++tick) {
        rc |= zrkapi_EventFormatter_appendMessage(formatter, texts[QUOTE], handles[QUOTE], d_topics[topic]);
        for (int i = 0; i < VOLUME; ++i)
            rc |= zrkapi_EventFormatter_setValueFloat64(formatter, texts[i], handles[i], 100.25 + i);
        rc |= zrkapi_EventFormatter_setValueInt64(formatter, texts[VOLUME], handles[VOLUME], 1'000'000);
        rc |= zrkapi_EventFormatter_setValueInt64(formatter, texts[SEQUENCE], handles[SEQUENCE], number + tick);
        rc |= zrkapi_EventFormatter_setValueInt32(formatter, texts[SIZE], handles[SIZE], 300);
        rc |= zrkapi_EventFormatter_setValueString(formatter, texts[VENUE], handles[VENUE], "NORTH");
    }
    zrkapi_EventFormatter_destroy(formatter);
    check(rc);
    return event;
}

void Provider::publishNew(int topic, int numTicks, int64_t number, Naming naming) const {
    zrkapi_Event* const event = makeEvent(topic, numTicks, number, naming);
    publish(event);
    zrkapi_Event_release(event);
}

}  // namespace bench
