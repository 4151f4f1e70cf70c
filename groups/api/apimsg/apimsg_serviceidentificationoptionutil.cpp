/*
 * Wraps the general option codec for one type of option. Each function passes its arguments
 * straight on, and on failure logs the codec's own code under a category of its own.
 */
#include "apimsg_serviceidentificationoptionutil.h"

#include "apimsg_optioncodec.h"
#include "qutl_log.h"

namespace Tarnwell::apimsg {

int ServiceIdentificationOptionUtil::encodeServiceIdentificationOption(std::vector<char>* data,
                                                                       const ServiceIdentificationOption& option) {
    ZRK_LOG_CATEGORY("encodeServiceIdentificationOption");
    const int result = encodeOption(data, option);
    if (result == 0) return 0;
    // The log line is the one place where the codec's code survives, since callers get 1 whatever
    // it was. A caller that needs the cause must look there.
    ZRK_LOG(ERROR) << "BER encoding of ServiceIdentificationOption failed, rc " << result;
    return 1;
}

int ServiceIdentificationOptionUtil::decodeServiceIdentificationOption(ServiceIdentificationOption* option,
                                                                       std::string_view data) {
    ZRK_LOG_CATEGORY("decodeServiceIdentificationOption");
    const int result = decodeOption(option, data);
    if (result == 0) return 0;
    ZRK_LOG(ERROR) << "BER decoding of ServiceIdentificationOption failed, rc " << result;
    return 1;
}

}  // namespace Tarnwell::apimsg
