// Any packets come to a consumer that has services, an identity, subscriptions, and a request that waits for its
// answer.
#include "hostile_stage.h"
#include "network_authorization.h"
#include "network_marketdata.h"
#include "network_referencedata.h"

namespace Tarnwell::hostile {
namespace {

using network::MarketData;
using network::ReferenceData;

class Consumer : public Stage {
public:
    explicit Consumer(uint8_t choices) : Stage(choices) {}
    ~Consumer() override {
        d_template.reset();
        zrkapi_Session_destroy(d_session);
    }

private:
    using List = std::shared_ptr<zrkapi_SubscriptionList>;

    SessionImpl& inner() override { return *d_session; }
    zrkapi_AbstractSession* abstract() override { return d_session; }
    void start() override { (void)zrkapi_Session_startAsync(d_session); }
    void stop() override { (void)zrkapi_Session_stopAsync(d_session); }

    void setScene() override {
        for (const char* name : {AUTHORIZATION, ReferenceData::NAME, MarketData::NAME}) open(name);
        behaveWell();
        authorize(network::Authorization::V2);
        behaveWell();
        subscribe({"ALDR"}, identity());
        behaveWell();
        require(d_isSubscribed, "The subscription starts");
        act('r');
    }

    bool act(char letter) override {
        switch (letter) {
            case 'r':
                return request("Echo", "text", identity()), true;
            case 's':
                return request("Search", "prefix"), true;
            case 'f':
                return request("Profile", "symbol"), true;
            case 'p':
                return requestInParts(), true;
            case 'u':
                return subscribe({"ALDR", "BRCH?fields=bid"}, nullptr), true;
            case 'i':
                return subscribe({"BRCH"}, identity()), true;
            case 'R':
                return (void)zrkapi_Session_resubscribe(d_session, lastSubscription().get(), nullptr, 0), true;
            case 'U':
                return (void)zrkapi_Session_unsubscribe(d_session, lastSubscription().get(), nullptr, 0), true;
            case 'm':
                return makeTemplate(), true;
            case 'n':
                return (void)zrkapi_Session_sendRequestTemplate(d_session, d_template.get(), newRequestId()), true;
            case 'M':
                return d_template.reset(), true;
            case 'c':
                return (void)zrkapi_Session_setStatusCorrelationId(d_session, findService(MarketData::NAME), nullptr,
                                                                   newId()),
                       true;
            default:
                return false;
        }
    }

    // Of a tick only those fields are decoded that are asked for.
    void react(zrkapi_Message* message) override {
        d_isSubscribed |= zrkapi_Message_messageType(message) == Name("SubscriptionStarted");
        zrkapi_Element* field = nullptr;
        for (const char* name : {"last", "price", "string"}) {
            (void)zrkapi_Element_getElement(zrkapi_Message_elements(message), &field, name, nullptr);
        }
    }

    void request(const char* operation, const char* element, zrkapi_Identity* user = nullptr) {
        send(operation, user,
             [&](zrkapi_Element* all) { zrkapi_Element_setElementString(all, element, nullptr, "AL"); });
    }
    void requestInParts() {
        send("ClosingPrices", nullptr, [](zrkapi_Element* all) {
            zrkapi_Element* symbols = nullptr;
            zrkapi_Element_getElement(all, &symbols, "symbols", nullptr);
            for (int i = 0; i < 4; ++i) zrkapi_Element_setValueString(symbols, "ALDR", ZRKAPI_ELEMENT_INDEX_END);
        });
    }
    void send(const char* operation, zrkapi_Identity* user, const std::function<void(zrkapi_Element*)>& fill) {
        zrkapi_Request* request = nullptr;
        if (zrkapi_Service_createRequest(findService(ReferenceData::NAME), &request, operation) != 0) return;
        fill(zrkapi_Request_elements(request));
        (void)zrkapi_Session_sendRequest(d_session, request, newRequestId(), user, nullptr, nullptr, 0);
        zrkapi_Request_destroy(request);
    }

    static List makeList() { return {zrkapi_SubscriptionList_create(), zrkapi_SubscriptionList_destroy}; }
    static void add(const List& list, const char* symbol, const zrkapi_CorrelationId* id) {
        (void)zrkapi_SubscriptionList_add(list.get(), MarketData::topic(symbol).c_str(), id, nullptr, nullptr, 0, 0);
    }
    void subscribe(std::initializer_list<const char*> symbols, zrkapi_Identity* user) {
        const List list = makeList();
        for (const char* symbol : symbols) add(list, symbol, newId());
        d_lastSubscription = lastId();
        (void)zrkapi_Session_subscribe(d_session, list.get(), user, nullptr, 0);
    }
    List lastSubscription() const {
        const List list = makeList();
        add(list, "ALDR?fields=ask", &d_lastSubscription);
        return list;
    }

    void makeTemplate() {
        zrkapi_RequestTemplate* made = nullptr;
        const std::string topic = MarketData::topic("ALDR");
        if (zrkapi_Session_createSnapshotRequestTemplate(&made, d_session, topic.c_str(), nullptr, newId()) != 0)
            return;
        d_template.reset(made, zrkapi_RequestTemplate_release);
    }

    SessionImpl* const d_session = make<SessionImpl>(settings()).detach();
    zrkapi_CorrelationId d_lastSubscription{};
    std::shared_ptr<zrkapi_RequestTemplate> d_template;
    bool d_isSubscribed = false;
};

}  // namespace
}  // namespace Tarnwell::hostile

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    return Tarnwell::hostile::Stage::play<Tarnwell::hostile::Consumer>(data, size);
}
