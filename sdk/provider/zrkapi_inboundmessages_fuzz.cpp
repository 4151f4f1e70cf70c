// Gives any packets to a provider that has a service and a topic. All that its application gets is read, and the
// loss of the connection must leave no subscription.
#include "qenbb_blobutil.h"
#include "zrkapi_testinbound.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    TestInbound provider;
    std::string_view rest(reinterpret_cast<const char*>(data), size);
    for (apimsg::MessageProlog header; header.load(rest.data(), static_cast<int>(rest.size())) > 0;) {
        const size_t start = std::min<size_t>(header.prologNumBytes(), rest.size());
        const qenbb::Blob payload = qenbb::BlobUtil::copyOf(rest.substr(start, header.payloadNumBytes()));
        provider.inbound.process(header, payload, provider.A);
        rest.remove_prefix(std::clamp<size_t>(header.packetNumBytes(), start, rest.size()));
    }
    provider.subscribers->handleConnectionDown(provider.A);
    provider.responses->connectionDown(provider.A);
    if (provider.subscribers->numSubscribedConnections() != 0) std::abort();
    return 0;
}
