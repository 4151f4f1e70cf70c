#include "apimsg_connecthandshakemessage.h"

#include <cstring>
#include <ostream>

#include "qors_bigendian.h"

namespace Tarnwell::apimsg {
namespace {

// Four of the six words have a meaning. Behind them stands the length of the features, if there are any.
constexpr int FIXED_LENGTH = 24;
constexpr int PID = 4, KAVMUX_SIGNAL = 8, SERIAL_NUMBER = 16, PRODUCT_TYPE = 20;
constexpr int FEATURES = FIXED_LENGTH + 4;

}  // namespace

int ConnectHandshakeMessage::load(const char* bytes, int length) {
    if (length == 0) {
        *this = {};
        return 0;
    }
    if (length < FIXED_LENGTH) return -1;
    uint32_t featuresLength = 0;
    if (length > FIXED_LENGTH) {
        if (length < FEATURES) return -2;
        featuresLength = qors::loadBigEndian<uint32_t>(bytes + FIXED_LENGTH);
        if (featuresLength > static_cast<uint32_t>(length - FEATURES)) return -3;
    }
    const auto word = [&](int offset) { return qors::loadBigEndian<uint32_t>(bytes + offset); };
    pid = word(PID);
    kavmuxSignal = word(KAVMUX_SIGNAL);
    serialNumber = word(SERIAL_NUMBER);
    productType = word(PRODUCT_TYPE);
    features.clear();
    if (featuresLength > 0) features.assign(bytes + FEATURES, featuresLength);
    return 0;
}

int ConnectHandshakeMessage::store(char* buffer, int capacity) const {
    const size_t length = features.empty() ? FIXED_LENGTH : FEATURES + features.size();
    if (capacity < 0 || length > static_cast<size_t>(capacity)) return 0;
    std::memset(buffer, 0, FIXED_LENGTH);
    qors::storeBigEndian<uint32_t>(buffer + PID, pid);
    qors::storeBigEndian<uint32_t>(buffer + KAVMUX_SIGNAL, kavmuxSignal);
    qors::storeBigEndian<uint32_t>(buffer + SERIAL_NUMBER, serialNumber);
    qors::storeBigEndian<uint32_t>(buffer + PRODUCT_TYPE, productType);
    if (!features.empty()) {
        qors::storeBigEndian<uint32_t>(buffer + FIXED_LENGTH, static_cast<uint32_t>(features.size()));
        features.copy(buffer + FEATURES, features.size());
    }
    return static_cast<int>(length);
}

std::ostream& ConnectHandshakeMessage::print(std::ostream& stream) const {
    return stream << "ConnectHandshakeMessage = [ ProductType = " << productType << " SerialNumber = " << serialNumber
                  << " Pid = " << pid << " KavmuxSignal = " << kavmuxSignal << " Features = " << features << " ]";
}

}  // namespace Tarnwell::apimsg
