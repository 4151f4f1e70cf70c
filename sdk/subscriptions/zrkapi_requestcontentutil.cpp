#include "zrkapi_requestcontentutil.h"

#include "apimsg_vocabulary.h"
#include "zrkapi_textconversionutil.h"

namespace Tarnwell {

bool RequestContentUtil::addFeatureUsage(apimsg::MessageProlog* header, std::string featureUsage) {
    if (featureUsage.empty()) return true;
    WireStringUtil::padToWordBoundary(&featureUsage);
    return header->addOption(apimsg::OptionType::TAIL_OPTION_FEATURE_USAGE, featureUsage);
}

void RequestContentUtil::describe(RequestPart* packet, int messageType) {
    packet->header.setMessageType(messageType);
    packet->header.setEncoding(apimsg::Encoding::e_BER);
    packet->header.setPayloadNumBytes(uint32_t(packet->payload.length()));
}

bool RequestContentUtil::isBer(const apimsg::MessageProlog& header) {
    return header.encoding() == apimsg::Encoding::e_BER;
}

}  // namespace Tarnwell
