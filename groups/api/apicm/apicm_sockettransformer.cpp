#include "apicm_sockettransformer.h"

namespace Tarnwell::apicm {

const char* SocketTransformer::toString(int result) {
    static constexpr const char* names[] = {"SUCCESS", "TIMEOUT", "FAILED", "INTERNAL_ERROR", "CANCELLED"};
    return result >= SUCCESS && result <= CANCELLED ? names[result] : "<unknown resultcode>";
}

}  // namespace Tarnwell::apicm
