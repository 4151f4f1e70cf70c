#include "zrkapi_publishmessageinfoflat.h"

#include <bit>

#include "qutl_log.h"
#include "zrkapi_flatschemaencoder.h"
#include "zrkapi_subscriptioneventparser.h"
#include "zrkapi_valueconversion.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.PublishMessageInfoFlat");

size_t numWordsFor(const SchemaFieldDefImpl& definition) { return (definition.type->numElements() + 63) / 64; }

}  // namespace

PublishMessageInfoFlat::PublishMessageInfoFlat(SchemaFieldDefImpl& definition, Metadata&& given)
    : MessageBuilder(std::move(given)),
      d_definition(definition),
      d_type(*definition.type),
      d_manyBits(numWordsFor(definition) > d_fewBits.size() ? new uint64_t[numWordsFor(definition)]{} : nullptr),
      d_bits(d_manyBits ? d_manyBits.get() : d_fewBits.data()) {
    fillHeader(&d_event.header());
}

int PublishMessageInfoFlat::setValue(Name name, Value value) {
    const int position = d_type.findPosition(name);
    if (position < 0) {
        return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Name '%s' not a sub-element of element '%s'.", name.string().c_str(),
                    d_definition.name.string().c_str());
    }
    const SchemaFieldDefImpl& element = *d_type.elements()[position];
    const bool isNull = std::holds_alternative<std::monostate>(value);
    if (int rc = isNull ? 0 : ValueConversion::set(&value, element)) return rc;
    if (hasField(position)) return refuseSecondValue(element, isNull);

    const size_t lengthBefore = d_event.body().size();
    if (isNull) {
        d_event.appendField(element.id, element.type->datatype, {}, true);  // readers ignore the type of a null
    } else if (int rc = FlatSchemaEncoderUtil::appendValue(&d_event, element, value)) {
        return rc;
    }
    if (d_event.body().size() != lengthBefore) noteField(position);
    return 0;
}

int PublishMessageInfoFlat::refuseSecondValue(const SchemaFieldDefImpl& element, bool isNull) {
    if (!std::exchange(d_hasCollided, true)) {
        int count = 0;
        for (size_t i = 0; i < numWordsFor(d_definition); ++i) count += std::popcount(d_bits[i]);
        ZRK_LOG(TRACE) << "Detected collision for field " << element.name.string() << " count = " << count
                       << " size = 4096";
    }
    if (!isNull) return FieldImpl::refuseSecondValue(d_definition, element);
    const std::string text = "Name " + element.name.string() + " already set in current element.";
    ZRK_LOG(ERROR) << text;
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "%s", text.c_str());
}

int PublishMessageInfoFlat::refuse(const char* operation) {
    return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Invalid operation %s", operation);
}

std::shared_ptr<FieldImpl> PublishMessageInfoFlat::rootElement() const {
    auto root = std::make_shared<FieldImpl>(d_definition);
    SubscriptionEventParser::parseSelfDescribingFields(root.get(), apimsg::SelfDescEventIterator(d_event.body()));
    return root;
}

}  // namespace Tarnwell
