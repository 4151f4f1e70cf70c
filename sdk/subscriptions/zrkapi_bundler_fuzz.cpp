// Takes any bytes for the response to three entries of the kind that the first byte names. Each gets one outcome.
#include <cstdlib>

#include "apimsg_vocabulary.h"
#include "qenbb_blobutil.h"
#include "zrkapi_testbundler.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    TestBundler test;
    for (const int position : {0, 1, 1}) {
        test.add(Bundler::Kind(data[0] % Bundler::NUM_KINDS), position ? "B" : "A", position);
    }
    test.bundler.flush()();

    apimsg::MessageProlog header;
    header.setEncoding(apimsg::Encoding::e_BER);
    const qenbb::Blob payload = qenbb::BlobUtil::copyOf({reinterpret_cast<const char*>(data) + 1, size - 1});
    test.provider->answer(0, RequestResult::PARTIAL_RESPONSE, header, payload);
    test.provider->answer(0, RequestResult::FINAL_RESPONSE, header, payload);
    if (test.numOutcomes != std::map<int64_t, int>{{1, 1}, {2, 1}, {3, 1}}) std::abort();
    return 0;
}
