// Any authentication options give a request, or a code with its reason.
#include <cstdint>
#include <cstdlib>

#include "qavso_hostresolver.h"
#include "zrkapi_tokenutil.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    qavso::HostResolver::setResolveByNameCallback(
        [](std::vector<qavso::IPv4Address>*, const char*, int, int*) { return -1; });
    for (const std::optional<ManualUser>& user : {std::optional<ManualUser>(), {{"bob", "10.1.2.3"}}}) {
        apitkns::GenerateTokenRequest request;
        std::string error;
        const int rc = TokenUtil::createTokenRequest(&request, &error, {reinterpret_cast<const char*>(data), size},
                                                     "10.0.0.1", user);
        if (rc == 0 ? request.ipAddress != "10.0.0.1" : error.empty()) std::abort();
    }
    return 0;
}
