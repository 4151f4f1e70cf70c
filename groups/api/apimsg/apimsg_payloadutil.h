// Control messages as payloads, in the encoding that the header names.
#pragma once

#include <streambuf>

#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "qutl_log.h"
#include "qutxml_decoder.h"
#include "qutxml_encoder.h"

namespace Tarnwell::apimsg {

class PayloadUtil {
public:
    // 0, or -1 after what was wrong has been logged; the object is not to be used then.
    template <class T>
    [[nodiscard]] static int decodePayload(T* object, int encoding, std::streambuf* payload);

    // 0, or -1 after what was wrong has been logged; a part may have been written then.
    template <class T>
    [[nodiscard]] static int encodePayload(std::streambuf* payload, int encoding, const T& object);

private:
    template <class Decoder, class T>
    static int decodeWith(Decoder&& decoder, T* object, std::streambuf* payload);
    template <class Encoder, class T>
    static int encodeWith(Encoder&& encoder, std::streambuf* payload, const T& object);
};

template <class T>
int PayloadUtil::decodePayload(T* object, int encoding, std::streambuf* payload) {
    ZRK_LOG_CATEGORY("MessageUtil::decodePayload");
    if (encoding == Encoding::e_XML) return decodeWith(qutxml::Decoder(), object, payload);
    if (encoding == Encoding::e_BER) return decodeWith(qutber::BerDecoder(), object, payload);
    ZRK_LOG(ERROR) << "Unsupported encoding: " << encoding;
    return -1;
}

template <class T>
int PayloadUtil::encodePayload(std::streambuf* payload, int encoding, const T& object) {
    ZRK_LOG_CATEGORY("MessageUtil::encodePayload");
    if (encoding == Encoding::e_XML) return encodeWith(qutxml::Encoder(), payload, object);
    if (encoding == Encoding::e_BER) return encodeWith(qutber::BerEncoder(), payload, object);
    ZRK_LOG(ERROR) << "Unsupported encoding";
    return -1;
}

template <class Decoder, class T>
int PayloadUtil::decodeWith(Decoder&& decoder, T* object, std::streambuf* payload) {
    ZRK_LOG_CATEGORY("MessageUtil::decodePayload");
    if (const int result = decoder.decode(payload, object)) {
        ZRK_LOG(ERROR) << "Failed to decode into " << T::CLASS_NAME << ", retCode: " << result
                       << ", loggedMessages: " << decoder.loggedMessages();
        return -1;
    }
    ZRK_LOG(TRACE) << "Decoded " << T::CLASS_NAME << ": " << qenat::printed(*object);
    return 0;
}

template <class Encoder, class T>
int PayloadUtil::encodeWith(Encoder&& encoder, std::streambuf* payload, const T& object) {
    ZRK_LOG_CATEGORY("MessageUtil::encodePayload");
    if (const int result = encoder.encode(payload, object)) {
        ZRK_LOG(ERROR) << "Failed to encode " << T::CLASS_NAME << ": " << qenat::printed(object)
                       << ", retcode: " << result << ", loggedMessages: " << encoder.loggedMessages();
        return -1;
    }
    ZRK_LOG(TRACE) << "Encoded " << T::CLASS_NAME << ": " << qenat::printed(object);
    return 0;
}

}  // namespace Tarnwell::apimsg
