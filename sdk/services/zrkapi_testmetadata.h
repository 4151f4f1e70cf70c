// For tests: definitions of services, and what the metadata service says of them.
#pragma once

#include <sstream>

#include "apims_messages.h"
#include "apimsg_payloadutil.h"
#include "apimsg_vocabulary.h"
#include "apisvsch_svcdefinition.h"
#include "qenbb_blobstreambuf.h"
#include "qenbb_blobutil.h"
#include "zrkapi_testrequestprovider.h"

namespace Tarnwell {

template <class Message>
std::string encoded(const Message& message, int encoding = apimsg::Encoding::e_BER) {
    std::stringbuf bytes;
    return apimsg::PayloadUtil::encodePayload(&bytes, encoding, message) == 0 ? bytes.str() : "";
}

template <class Message>
Message decoded(const qenbb::Blob& payload) {
    Message message;
    qenbb::InBlobStreamBuf input(&payload);
    return apimsg::PayloadUtil::decodePayload(&message, apimsg::Encoding::e_BER, &input) == 0 ? message : Message();
}

inline constexpr auto bytesOf = qenbb::BlobUtil::bytesOf;

struct TestMetadata {
    // With an event, and an operation for each of the ids.
    static apisvsch::ServiceDefinition definition(const std::string& name, std::optional<int> defaultServiceId,
                                                  const std::vector<int>& operationIds = {}) {
        apisvsch::ServiceDefinition definition;
        definition.schema.sequenceType.emplace_back().name = "Nothing";
        apisvsch::Service& service = definition.service.emplace_back();
        service.name = name;
        service.version = "1.0.0.0";
        service.defaultServiceId = defaultServiceId;
        service.event.emplace_back().name = "Tick";
        service.event.back().eventType = "Nothing";
        for (const int id : operationIds) {
            apisvsch::Operation& operation = service.operation.emplace_back();
            operation.name = "ask" + std::to_string(service.operation.size());
            operation.request = "Nothing";
            operation.serviceId = id;
        }
        return definition;
    }

    static std::string resolved(const std::string& version, std::optional<int> catalogId = {}) {
        apims::Response response;
        response.make<apims::Response::resolveResponse>({{{"object", version, 0, catalogId}, {"other", "9", 0, 9}}});
        return encoded(response);
    }
    static std::string chunk(const std::string& bytes, int number = 0) {
        apims::Response response;
        response.make<apims::Response::downloadResponse>().fileData = {1, 1, 1, number, {bytes.begin(), bytes.end()}};
        return encoded(response);
    }
    static std::string error() {
        apims::Response response;
        response.make<apims::Response::errorResponse>({5, "x"});
        return encoded(response);
    }

    // These answer the request that was sent last.
    static void answer(TestRequestProvider& provider, const std::string& payload,
                       RequestResult::Type type = RequestResult::FINAL_RESPONSE,
                       int encoding = apimsg::Encoding::e_BER) {
        apimsg::MessageProlog header;
        header.setEncoding(encoding);
        if (type == RequestResult::PARTIAL_RESPONSE) header.setFlags(apimsg::MessageProlog::e_PARTIAL);
        provider.answer(provider.numSent() - 1, type, header, qenbb::BlobUtil::copyOf(payload));
    }
    static void serve(TestRequestProvider& provider, const apisvsch::ServiceDefinition& definition,
                      std::optional<int> catalogId = {}) {
        answer(provider, resolved(*definition.service.at(0).version, catalogId));
        answer(provider, chunk(encoded(definition)));
    }

    // For fuzz targets, whose packets are a byte with their kind, a byte with their length, and their payload.
    static void forEachPacket(const uint8_t* data, size_t size,
                              const std::function<void(uint8_t kind, const std::string& payload)>& take) {
        for (std::string_view rest(reinterpret_cast<const char*>(data), size); rest.size() >= 2;) {
            const std::string payload(rest.substr(2, uint8_t(rest[1])));
            take(rest[0], payload);
            rest.remove_prefix(2 + payload.size());
        }
    }
};

}  // namespace Tarnwell
