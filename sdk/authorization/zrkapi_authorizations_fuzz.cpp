// The first byte says who is handed the rest: as an answer of V2, of VC, of the permission service, or of the token
// service for a new token or for copies, or as an update. The request has one outcome at most, and leaves nothing
// behind. The manager's thread is left out: effects are carried out at once.
#include <cstdlib>

#include "zrkapi_testauthorization.h"

using namespace Tarnwell;

namespace {

enum Kind { V2, VC, PERMISSIONS, NEW_TOKEN, COPIES, UPDATE, NUM_KINDS };

struct Immediate final : Authorizations::Effects {
    using Attempt = Authorizations::Attempt;
    using Identity = Ref<UserHandleImpl>;

    explicit Immediate(const AuthorizationEvents& events) : events(events) {}

    void begin(const Attempt& attempt) { last = attempt, ++numAttempts; }
    void send(const Attempt& attempt, const Identity&, const Authorizations::BackEndRequest&) override {
        begin(attempt);
    }
    void askPermissions(const Attempt& attempt, const Identity&) override { begin(attempt); }
    void wait(const Attempt& attempt) override { begin(attempt); }
    void cloneToken(const Attempt& attempt, const Authorizations::SourcePtr&, size_t) override { begin(attempt); }
    void abandon(uint64_t) override { --numAttempts; }
    void tellSuccess(const Authorizations::RequestPtr& request, const Authorizations::SourcePtr& source,
                     const qenbb::Blob& answer) override {
        events.tellSuccess(*request, *source, answer);
    }
    void tellFailure(Authorizations::Withdrawal withdrawal) override { events.tellFailure(withdrawal); }

    void sendNodeStatus(const Identity&, const ConnectionContext&, int) override {}
    void endUsesOf(const Identity&) override {}
    void reportProgress() override {}
    void reportReady(const ConnectionContext&) override {}

    const AuthorizationEvents& events;
    Attempt last{0, 0, NO_CONNECTION};
    int numAttempts = 0;
};

void authorize(const TestAuthorization& test, const SessionContext& context, Kind kind,
               const Ref<EventQueueImpl>& queue, const AuthorizationProtocol::Response& response,
               const std::function<void()>& answerTokens) {
    const qutl::CategoryHolder silence{0};
    const AuthorizationProtocol protocol(context.blobBufferFactory.get(), silence);
    const AuthorizationEvents events(context, false, silence);
    Immediate effects(events);
    Authorizations all(
        &effects, [] { return 1; }, silence);
    (void)all.connectionUp(response.connection);

    const RequestImpl asked(test.service,
                            *test.service->findOperation(kind == VC || kind == PERMISSIONS ? "VC" : "V2"));
    if (kind == COPIES) (void)asked.elements().setElement(Name("token"), std::string("token"));
    const auto request =
        std::make_shared<UserRequest>(integerId(1), queue, test.identity, protocol.describe(asked, integerId(1)));
    all.add(request);

    if (kind == V2 || kind == VC) {
        all.onAnswer(Immediate::Attempt(effects.last),
                     kind == V2 ? protocol.readV2(response) : protocol.readVc(response));
    } else if (kind == PERMISSIONS) {
        all.onAnswer(Immediate::Attempt(effects.last), {AuthorizationAnswer::OPENED, &response.header});
        all.onAnswer(Immediate::Attempt(effects.last), protocol.readPermissions(response));
    } else if (kind == COPIES) {
        const auto generator = std::make_shared<TokenGenerator>(context);
        generator->cloneToken("token", 1, integerId(2),
                              [&, attempt = effects.last](const DetailedResult* failure, auto tokens) {
                                  if (failure)
                                      return (void)all.onNoTokens(attempt, failure->code, failure->description);
                                  std::vector<qenbb::Blob> payloads;
                                  for (const std::string& token : tokens)
                                      payloads.push_back(protocol.encodeWithToken(*request->source, token));
                                  all.onTokens(attempt, payloads);
                              });
        answerTokens();
    } else if (AuthorizationUpdate update;
               protocol.readUpdate(&update, response.header, response.payload) == protocol.READ) {
        events.tellUpdate(all.onUpdate(update, response.connection).value(), update);
    }
    if (all.cancel(request)) all.resume(*test.identity);
    if (all.numIdentities() != 0 || effects.numAttempts != 0) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const TestAuthorization test;
    if (size == 0) return 0;
    const auto kind = Kind((data[0] & 15) % NUM_KINDS);
    const qenbb::Blob payload = qenbb::BlobUtil::copyOf({reinterpret_cast<const char*>(data) + 1, size - 1});
    const auto result = data[0] & 16 ? RequestResult::PARTIAL_RESPONSE : RequestResult::FINAL_RESPONSE;
    apimsg::MessageProlog header = test.addressed(test.headerOf(data[0] & 32 ? 1058 : 1228));
    header.setEncoding(data[0] & 64 ? 1 : 2);

    const auto provider = std::make_shared<TestRequestProvider>();
    const auto answerTokens = [&] { provider->answer(0, result, header, payload); };
    const auto queue = make<EventQueueImpl>();
    SessionContext context = test.context;
    context.requestProvider = provider;
    context.statusPublisher = [](const Ref<EventImpl>& event) { return test.describe(event), PublishResult::QUEUED; };

    if (kind == NEW_TOKEN) {
        const auto generator = std::make_shared<TokenGenerator>(context);
        (void)generator->generateToken({}, integerId(1), queue);
        answerTokens();
    } else {
        authorize(test, context, kind, queue, {result, header, payload, {0, 1}}, answerTokens);
    }
    test.describe(queue->tryNextEvent());
    if (queue->tryNextEvent() || !provider->open().empty()) std::abort();
    return 0;
}
