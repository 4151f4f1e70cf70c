// Whatever arrives can be dumped, and what its options hold can be asked for.
#include <sstream>

#include "apimsg_apikeyoptionutil.h"
#include "apimsgu_apimessageiterator.h"
#include "apimsgu_messagedumper.h"
#include "apimsgu_messageoptionutil.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

using namespace Tarnwell;

// Puts the bytes into a Blob, walks the messages that ApiMessageIterator finds in it, and formats
// each one. The stream is not looked at, and neither are the return codes, since a damaged option
// is a normal result here.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // At 64 bytes to a buffer, a longer input is spread over several buffers, so reads across
    // buffer ends are tried too.
    qenbb::PooledBlobBufferFactory factory(64);
    qenbb::Blob received(&factory);
    qenbb::BlobUtil::append(&received, reinterpret_cast<const char*>(data), 0, static_cast<int>(size));
    std::ostringstream text;
    for (apimsgu::ApiMessageIterator message(received); ++message;) {
        text << apimsgu::MessageUtil::MessageHexDumper(&message.prolog(), &message.payload())
             << apimsgu::MessageUtil::TraceOptionPrinter(&message.prolog(), " ");
        // Made anew for each message, because getIdentification fills it in place and can return
        // an error after setting some fields.
        apimsg::IdentificationOption identification;
        (void)apimsgu::MessageOptionUtil::getIdentification(&identification, message.prolog());
        std::string key;
        (void)apimsg::ApiKeyOptionUtil::getApiKeyFromProlog(&key, message.prolog());
    }
    return 0;
}
