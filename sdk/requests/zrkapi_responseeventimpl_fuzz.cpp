// A payload in either encoding, for an operation with selections and one without; what is read is also printed.
#include "zrkapi_responseeventimpl.h"
#include "zrkapi_testservice.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const Ref<ServiceImpl> service = makeTestService(QUOTES_DEFINITION);
    const qenbb::Blob payload = qenbb::BlobUtil::copyOf({reinterpret_cast<const char*>(data), size});
    for (const int encoding : {2, 3}) {
        for (const char* const operation : {"Plain", "Selected"}) {
            const auto event = make<ResponseEventImpl>(encoding, payload, integerId(1), 5, service,
                                                       *service->findOperation(operation));
            if (zrkapi_Message* const message = event->createMessageIterator()->next()) {
                oneLine(*static_cast<MessageImpl*>(message)->elements);
            }
        }
    }
    return 0;
}
