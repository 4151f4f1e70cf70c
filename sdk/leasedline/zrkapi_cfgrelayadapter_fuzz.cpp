// An answer of the configuration service: a byte for its encoding, then its payload.
#include <cstdlib>

#include "qenbb_blobutil.h"
#include "zrkapi_cfgrelayadapter.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    apimsg::MessageProlog header;
    header.setEncoding(data[0]);
    const qenbb::Blob payload = qenbb::BlobUtil::copyOf({reinterpret_cast<const char*>(data + 1), size - 1});
    std::vector<ServerAddress> servers;
    const auto status = CfgrelayAdapter::cfgrelayResponseCb(&servers, RequestResult::FINAL_RESPONSE, header, payload);
    if (servers.empty() == (status == CfgrelayAdapter::CallbackStatus::success)) std::abort();
    for (const ServerAddress& server : servers) {
        if (server.host.empty()) std::abort();
    }
    return 0;
}
