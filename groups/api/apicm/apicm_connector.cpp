#include "apicm_connector.h"

namespace Tarnwell::apicm {

const char* Connector::resultName(int result) {
    static constexpr const char* names[] = {"connection cancelled",
                                            "success",
                                            "failed to establish TCP connection",
                                            "channel allocation error",
                                            "KAVMUX negotiation error",
                                            "SSL negotiation error",
                                            "timeout",
                                            "internal error",
                                            "Socket Transformation Error"};
    return result >= CANCELLED && result <= TRANSFORMATION_FAILED ? names[result - CANCELLED] : "<unknown error>";
}

}  // namespace Tarnwell::apicm
