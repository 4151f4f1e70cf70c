#include "apicm_sslnegotiator.h"

#include <iterator>

namespace Tarnwell::apicm {

const char* SslNegotiator::toString(int result) {
    static constexpr const char* names[] = {"SUCCESS",      "TIMEOUT",       "FAILED", "SSL_HANDSHAKE_FAILED",
                                            "AUTH_FAILURE", "INTERNAL_ERROR"};
    return result >= 0 && result < int{std::size(names)} ? names[result] : "<unknown resultcode>";
}

}  // namespace Tarnwell::apicm
