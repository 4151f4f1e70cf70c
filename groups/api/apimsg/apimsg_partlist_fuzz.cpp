// Lists that arrive in payloads and options: whatever they claim, their parts and entries lie in what has arrived.
#include <cstdlib>

#include "apimsg_messageoption.h"
#include "apimsg_msgutil.h"
#include "apimsg_partlist.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Buffers smaller than a head of 40 bytes make the parts cross their boundaries.
    qenbb::PooledBlobBufferFactory factory(32);
    qenbb::Blob payload(&factory);
    qenbb::BlobUtil::append(&payload, reinterpret_cast<const char*>(data), 0, static_cast<int>(size));

    int total = 0;
    for (const qenbb::Blob& part : apimsg::PartList(payload)) {
        total += part.length();
        if (apimsg::PartList::partData(part).length() > part.length()) std::abort();
    }
    // The parts must cover the payload exactly, with no byte lost or counted twice.
    if (total != payload.length()) std::abort();

    const apimsg::ServiceCodeStatusList services(payload);
    // An entry takes 16 bytes, and a head comes before them, so size / 16 is never too strict.
    if (size_t(services.end() - services.begin()) > size / 16) std::abort();

    apimsg::AddressStack addresses({reinterpret_cast<const char*>(data), size});
    size_t addressesLength = 0;
    // Counting 4 bytes besides the data bounds the number of empty items too.
    for (apimsg::AddressStack::Item item; addresses.pop(&item) == 0;) addressesLength += 4 + item.data.size();
    if (addressesLength > size) std::abort();
    return 0;
}
