// Whatever arrives can be dumped.
#include <sstream>

#include "apimsgu_apimessageiterator.h"
#include "apimsgu_messagedumper.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    qenbb::PooledBlobBufferFactory factory(64);
    qenbb::Blob received(&factory);
    qenbb::BlobUtil::append(&received, reinterpret_cast<const char*>(data), 0, static_cast<int>(size));
    std::ostringstream text;
    for (apimsgu::ApiMessageIterator message(received); ++message;) {
        text << apimsgu::MessageUtil::MessageHexDumper(&message.prolog(), &message.payload());
    }
    return 0;
}
