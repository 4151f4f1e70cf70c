// Answers a creation call on both roads with any payloads. Each begins with a byte that names the request, the encoding
// and whether it is partial, and one with its length. The call must end exactly once, with a result in every entry.
#include <cstdlib>

#include "zrkapi_testprovider.h"

using namespace Tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    TestProvider test;
    test.registerService("//n/a")->publisherResolutionServiceId = 7;
    test.registerService("//n/o")->resolutionServiceName = Name("//n/r");
    test.registerService("//n/r")->addOperation("ObjectIdResolveRequest", 8);
    const auto list = test.listOf({"//n/a/x", "//n/o/x", "//n/a/x", "//n/a/y", "//n/o/y"});
    int numCompletions = 0;
    if (test.topics->createTopics(list, {false, true, true}, [&] { ++numCompletions; }) != 0) std::abort();

    for (std::string_view input(reinterpret_cast<const char*>(data), size); input.size() >= 2;) {
        const std::string_view payload = input.substr(2, static_cast<uint8_t>(input[1]));
        apimsg::MessageProlog header;
        header.setEncoding(input[0] & 2 ? apimsg::Encoding::e_XML : apimsg::Encoding::e_BER);
        test.provider->answer(input[0] & 1,
                              input[0] & 4 ? RequestResult::PARTIAL_RESPONSE : RequestResult::FINAL_RESPONSE, header,
                              qenbb::BlobUtil::copyOf(payload));
        input.remove_prefix(2 + payload.size());
    }
    test.provider->stop();

    if (numCompletions != 1 || test.context.correlationRegistry->size() != 0) std::abort();
    std::string events;
    for (const std::string& line : test.take()) events += line + ";";
    for (size_t position = 0; position < list->size(); ++position) {
        list->read(position, [&](const TopicListImpl::Entry& entry) {
            if (entry.status == 0 || !entry.message) std::abort();
            if (events.find(test.describe(static_cast<MessageImpl&>(*entry.message))) == events.npos) std::abort();
        });
    }
    return 0;
}
