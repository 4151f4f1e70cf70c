// Which entry of the service catalog a request is for, in its header.
#pragma once

#include <string_view>
#include <vector>

#include "apimsg_messageoptiontypes.h"

namespace Tarnwell::apimsg {

// Both functions return 0, or 1 and no change of their output.
struct ServiceIdentificationOptionUtil {
    // The data of the option: whole words.
    [[nodiscard]] static int encodeServiceIdentificationOption(std::vector<char>* data,
                                                               const ServiceIdentificationOption& option);
    [[nodiscard]] static int decodeServiceIdentificationOption(ServiceIdentificationOption* option,
                                                               std::string_view data);
};

}  // namespace Tarnwell::apimsg
