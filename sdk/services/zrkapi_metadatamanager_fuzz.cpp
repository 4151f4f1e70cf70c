// Answers a metadata manager with any packets. The request must end exactly once, and leave nothing open.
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

    TestMetadata::forEachPacket(data, size, [&](uint8_t kind, const std::string& payload) {
        TestMetadata::answer(*provider, payload, RequestResult::Type((kind >> 2) % 7), kind & 3);
    });
    if (numEnds + provider->open().size() != 1) std::abort();
    manager->stop();
    if (numEnds != 1 || !provider->open().empty()) std::abort();
    return 0;
}
