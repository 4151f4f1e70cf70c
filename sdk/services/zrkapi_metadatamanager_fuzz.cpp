// Answers a metadata manager with any packets: each is a byte with its kind, a byte with its length, and its payload.
// The request must end exactly once, and leave nothing open.
#include <cstdlib>

#include "qenbb_pooledblobbufferfactory.h"
#include "zrkapi_metadatamanager.h"
#include "zrkapi_testmetadata.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto provider = std::make_shared<TestRequestProvider>();
    SessionContext context;
    context.requestProvider = provider;
    context.blobBufferFactory = std::make_shared<qenbb::PooledBlobBufferFactory>(16);
    const auto manager = std::make_shared<MetadataManager>(context, MetadataManager::Timeouts{1, 1});

    int numEnds = 0;
    const auto callback = [&](const DetailedResult& result, const qenbb::Blob* schema, std::optional<int>) {
        if (schema && (result.code != 0 || schema->length() == 0)) std::abort();
        ++numEnds;
    };
    if (manager->resolveService(nullptr, "//a/b", callback, apism::VersionNumber(1, 0)).code != 0) std::abort();

    for (std::string_view rest(reinterpret_cast<const char*>(data), size); rest.size() >= 2;) {
        const uint8_t kind = rest[0], length = rest[1];
        const std::string payload(rest.substr(2, length));
        rest.remove_prefix(2 + payload.size());
        TestMetadata::answer(*provider, payload, RequestResult::Type((kind >> 2) % 7), kind & 3);
    }
    if (numEnds + provider->open().size() != 1) std::abort();
    manager->stop();
    if (numEnds != 1 || !provider->open().empty()) std::abort();
    return 0;
}
