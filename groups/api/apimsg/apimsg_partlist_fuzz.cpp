// Lists that arrive as payloads: whatever they claim, their parts and entries lie in the payload.
#include <cstdlib>

#include "apimsg_msgutil.h"
#include "apimsg_partlist.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    qenbb::PooledBlobBufferFactory factory(32);
    qenbb::Blob payload(&factory);
    qenbb::BlobUtil::append(&payload, reinterpret_cast<const char*>(data), 0, static_cast<int>(size));

    int total = 0;
    for (const qenbb::Blob& part : apimsg::PartList(payload)) {
        total += part.length();
        if (apimsg::PartList::partData(part).length() > part.length()) std::abort();
    }
    if (total != payload.length()) std::abort();

    const apimsg::ServiceCodeStatusList services(payload);
    if (size_t(services.end() - services.begin()) > size / 16) std::abort();
    return 0;
}
