#include "zrkapi_servicestatusutil.h"

#include <algorithm>

#include "qutl_text.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_servicemanager.h"

namespace Tarnwell {
namespace {

FieldImpl* within(FieldImpl* parent, const char* name) {
    FieldImpl* element = nullptr;
    return parent && parent->getOrMakeElement(&element, Name(name)) == 0 ? element : nullptr;
}

void addParts(FieldImpl* parts, const ServiceImpl& service, int id) {
    if (service.subscriberResolutionServiceId == id) within(parts, "subscriberResolution");
    if (service.publisherResolutionServiceId == id) within(parts, "publisherResolution");
    if (service.defaultServiceId == id) within(parts, "publishing");
    for (const auto& operation : service.operations()) {
        if (operation->serviceId != id) continue;
        FieldImpl* const names = within(within(parts, "operations"), "operationNames");
        if (names) (void)names->setValue(operation->name, ZRKAPI_ELEMENT_INDEX_END);
    }
}

}  // namespace

std::vector<unsigned> ServiceStatusUtil::subscriptionCodes(const ServiceImpl& service) {
    std::vector<int> ids;
    service.appendServiceIds(&ids);
    return {ids.begin(), ids.end()};
}

std::vector<unsigned> ServiceStatusUtil::requestCodes(const ServiceImpl& service) {
    std::vector<int> ids = service.getOperationServiceIds();
    if (service.publisherResolutionServiceId) ids.push_back(*service.publisherResolutionServiceId);
    return {ids.begin(), ids.end()};
}

Ref<MessageImpl> ServiceStatusUtil::createMessage(const AdminServiceHolder& holder, bool isDown,
                                                  const ServiceImpl& service, std::span<const unsigned> codes,
                                                  const std::string& endpoint) {
    if (service.name.string() == CLUSTER_SERVICE_NAME) return nullptr;
    const Ref<MessageImpl> message =
        holder.createAdminMessage(isDown ? AdminMessageType::SERVICE_DOWN : AdminMessageType::SERVICE_UP, {});
    if (!message) return nullptr;
    FieldImpl& elements = AdminDictionaryUtil::elements(*message);
    if (!endpoint.empty()) (void)elements.setElement(Name("endpoint"), endpoint);
    (void)elements.setElement(Name("serviceName"), service.name.string());
    FieldImpl* const parts = within(&elements, "servicePart");
    for (auto code = codes.begin(); code != codes.end(); ++code) {
        if (std::find(codes.begin(), code, *code) == code) addParts(parts, service, serviceId(*code));
    }
    return message;
}

std::string ServiceStatusUtil::print(const MessageImpl& message, int spacesPerLevel) {
    std::string text;
    qutl::appendPrinted(&text, [&](std::ostream& stream) { message.print(stream, 0, spacesPerLevel); });
    return text;
}

}  // namespace Tarnwell
