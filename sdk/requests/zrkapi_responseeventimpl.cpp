#include "zrkapi_responseeventimpl.h"

#include <algorithm>

#include "apimsg_vocabulary.h"
#include "qenbb_blobstreambuf.h"
#include "qutber_berdecoder.h"
#include "qutl_log.h"
#include "zrkapi_dictionaryutil.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_messageimpl.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.responseelementimpl");

// The header of a self-described response, which its schema and then its value follow. It names the type of the value.
std::optional<std::string> readTypeName(std::streambuf* payload) {
    enum { LENGTH = 1, SCHEMA_FORMAT = 4, NAME_LENGTH = 5, FIXED_LENGTH = 6 };
    constexpr int schemaInPayload = 2;
    char fixed[FIXED_LENGTH];
    if (payload->sgetn(fixed, FIXED_LENGTH) != FIXED_LENGTH) {
        ZRK_LOG(ERROR) << "Failed to read tabular record header";
        return std::nullopt;
    }
    const int restLength = static_cast<signed char>(fixed[LENGTH]) - FIXED_LENGTH;
    const int nameLength = static_cast<signed char>(fixed[NAME_LENGTH]);
    std::string rest(std::max(restLength, 0), '\0');
    if (nameLength < 0 || nameLength > restLength || payload->sgetn(rest.data(), restLength) != restLength) {
        ZRK_LOG(ERROR) << "Invalid tabular data header.";
        return std::nullopt;
    }
    if (const int format = fixed[SCHEMA_FORMAT] >> 4 & 15; format != schemaInPayload) {
        ZRK_LOG(ERROR) << "Unsupported schema format " << format;
        return std::nullopt;
    }
    return rest.substr(0, nameLength);
}

// An empty element that keeps the schema which has come with it. The payload then stands at its value.
std::shared_ptr<FieldImpl> makeSelfDescribedRoot(std::streambuf* payload) {
    struct Tabular {
        DataDictionaryImpl dictionary;
        std::optional<SchemaFieldDefImpl> definition;
        std::optional<FieldImpl> root;
    };
    const std::optional<std::string> typeName = readTypeName(payload);
    if (!typeName) return nullptr;
    const auto tabular = std::make_shared<Tabular>();
    if (DictionaryUtil::createDictionaryFromSchemaBlob(&tabular->dictionary, payload) != 0) {
        ZRK_LOG(ERROR) << "Failed to parse dictionary";
        return nullptr;
    }
    const Name name = Name::findName(*typeName);
    SchemaTypeDefImpl* const type = tabular->dictionary.findType(name);
    if (!type) return nullptr;
    tabular->definition.emplace(SchemaFieldProperties{.name = name, .type = type, .minValues = 1});
    return {tabular, &tabular->root.emplace(*tabular->definition, true)};
}

// By name: a self-described response has definitions of its own.
IElement* findSelection(const FieldImpl& root, const ServiceImplOperation& operation) {
    IElement* selection = nullptr;
    if (!root.isComplex() || root.numElements() != 1 || root.getElementAt(&selection, 0) != 0) return nullptr;
    for (const SchemaFieldDefImpl* const response : operation.responseDefinitions) {
        if (response->name == selection->name()) return selection;
    }
    ZRK_LOG(ERROR) << "Response does not match any selection.";
    return nullptr;
}

}  // namespace

ResponseEventImpl::ResponseEventImpl(int encoding, const qenbb::Blob& payload, const OwnedCorrelationId& id,
                                     int eventType, Ref<ServiceImpl> service, const ServiceImplOperation& operation)
    : d_encoding(encoding),
      d_payload(payload),
      d_id(id),
      d_eventType(eventType),
      d_service(std::move(service)),
      d_operation(operation) {}

Ref<MessageIteratorImpl> ResponseEventImpl::createMessageIterator() {
    const qormt::LockGuard guard(d_mutex);
    if (!d_isDecoded) d_message = decode();
    d_isDecoded = true;
    return iterateOver(this, std::span(&d_message, 1));
}

Ref<zrkapi_Message> ResponseEventImpl::decode() const {
    qenbb::InBlobStreamBuf payload(&d_payload);
    std::shared_ptr<FieldImpl> root;
    if (d_encoding == apimsg::Encoding::e_API_SELFDESC_ENC) {
        root = makeSelfDescribedRoot(&payload);
    } else if (d_encoding == apimsg::Encoding::e_BER && d_operation.responseElement) {
        root = std::make_shared<FieldImpl>(*d_operation.responseElement, true);
    } else if (d_encoding == apimsg::Encoding::e_BER) {
        ZRK_LOG(ERROR) << (LogMessage() << "Unable to decode the message. "
                                           "Response for the request not defined in the schema.")
                              .addAttribute(LabelUtil::correlationIdLabel(d_id));
    }
    if (!root) return nullptr;

    qutber::BerDecoder decoder;
    if (const int rc = decoder.decode(&payload, root.get())) {
        ZRK_LOG(ERROR) << (LogMessage() << "BER decoder failed, loggedMessages: " << decoder.loggedMessages())
                              .addAttribute(LabelUtil::resultCodeLabel(rc));
        return nullptr;
    }
    IElement* const elements = d_operation.responseDefinitions.empty() ? root.get() : findSelection(*root, d_operation);
    if (!elements) return nullptr;
    Ref<MessageImpl> message = make<MessageImpl>(std::shared_ptr<IElement>(std::move(root), elements), d_id);
    message->service = d_service;
    return message;
}

}  // namespace Tarnwell
