// Control messages as payloads, in the encoding that the header names.
#pragma once

#include <streambuf>

#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "qutl_log.h"

namespace Tarnwell::apimsg {

struct PayloadUtil {
    // 0, or -1 after what was wrong has been logged; the object is not to be used then.
    template <class T>
    [[nodiscard]] static int decodePayload(T* object, int encoding, std::streambuf* payload);

    // 0, or -1 after what was wrong has been logged; a part may have been written then.
    template <class T>
    [[nodiscard]] static int encodePayload(std::streambuf* payload, int encoding, const T& object);
};

template <class T>
int PayloadUtil::decodePayload(T* object, int encoding, std::streambuf* payload) {
    ZRK_LOG_CATEGORY("MessageUtil::decodePayload");
    if (encoding != Encoding::e_BER) {
        ZRK_LOG(ERROR) << "Unsupported encoding: " << encoding;
        return -1;
    }
    qutber::BerDecoder decoder;
    if (const int result = decoder.decode(payload, object)) {
        ZRK_LOG(ERROR) << "Failed to decode into " << T::CLASS_NAME << ", retCode: " << result
                       << ", loggedMessages: " << decoder.loggedMessages();
        return -1;
    }
    ZRK_LOG(TRACE) << "Decoded " << T::CLASS_NAME << ": " << qenat::printed(*object);
    return 0;
}

template <class T>
int PayloadUtil::encodePayload(std::streambuf* payload, int encoding, const T& object) {
    ZRK_LOG_CATEGORY("MessageUtil::encodePayload");
    if (encoding != Encoding::e_BER) {
        ZRK_LOG(ERROR) << "Unsupported encoding";
        return -1;
    }
    qutber::BerEncoder encoder;
    if (const int result = encoder.encode(payload, object)) {
        ZRK_LOG(ERROR) << "Failed to encode " << T::CLASS_NAME << ": " << qenat::printed(object)
                       << ", retcode: " << result << ", loggedMessages: " << encoder.loggedMessages();
        return -1;
    }
    ZRK_LOG(TRACE) << "Encoded " << T::CLASS_NAME << ": " << qenat::printed(object);
    return 0;
}

}  // namespace Tarnwell::apimsg
