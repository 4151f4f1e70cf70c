#include "network_exchange.h"

#include "network_authorization.h"
#include "network_securities.h"

namespace Tarnwell::network {
namespace {

constexpr int32_t FIRST_ENTITLEMENT = 100;
constexpr std::chrono::milliseconds PAUSE(250);

const Security* securityOf(std::string_view topic) {
    return topic.starts_with(Exchange::PREFIX) ? findSecurity(topic.substr(Exchange::PREFIX.size())) : nullptr;
}

}  // namespace

Exchange::Exchange(Server* server) : d_server(*server) {
    server->subject<Authorization>();  // which defines the service
    server->subject<Streams>().addSource(this);
}

bool Exchange::has(const std::string& uts) const { return securityOf(uts); }

void Exchange::start(const Stream& stream) {
    if (stream.wantsTicks && d_handles.insert(stream.handle).second) tick(stream);
}

void Exchange::tick(const Stream& stream) {
    if (!d_handles.contains(stream.handle)) return;
    const Security* const security = securityOf(stream.uts);
    const int32_t entitlement = FIRST_ENTITLEMENT + static_cast<int32_t>(security - SECURITIES);
    stream.send(Tick(PRICE_EVENT).add(SYMBOL, security->symbol).add(LAST, security->close).add(EID, entitlement));
    d_server.after(PAUSE, [this, stream] { tick(stream); });
}

}  // namespace Tarnwell::network
