/*
 * Turns described objects into bytes and back. The templates in the header pass a type description
 * and an untyped pointer to the private functions here, which choose the XML or the BER codec by
 * the encoding number, run it and log the outcome. encodeMessage puts a blob behind the stream and
 * then records the length in the header.
 */
#include "apimsg_payloadutil.h"

#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "qenbb_blobstreambuf.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "qutl_log.h"
#include "qutxml_decoder.h"
#include "qutxml_encoder.h"

namespace Tarnwell::apimsg {

int PayloadUtil::decodePayload(const qenat::Type& type, void* newObject, int encoding, std::streambuf* payload,
                               bool holdsSecrets) {
    ZRK_LOG_CATEGORY("MessageUtil::decodePayload");
    // Takes either decoder, so that both share one way of logging, and only the chosen one is
    // constructed.
    const auto decodeWith = [&](auto&& decoder) {
        if (const int result = decoder.decode(payload, type, newObject)) {
            const bool isMasked = holdsSecrets && encoding == Encoding::e_XML;
            ZRK_LOG(ERROR) << "Failed to decode into " << type.name << ", retCode: " << result
                           << ", loggedMessages: " << (isMasked ? "***" : std::string_view(decoder.loggedMessages()));
            return -1;
        }
        ZRK_LOG(TRACE) << "Decoded " << type.name << ": " << qenat::Printed{type, newObject};
        return 0;
    };
    if (encoding == Encoding::e_XML) return decodeWith(qutxml::Decoder());
    if (encoding == Encoding::e_BER) return decodeWith(qutber::BerDecoder());
    // Nothing has been read yet when the encoding is unknown.
    ZRK_LOG(ERROR) << "Unsupported encoding: " << encoding;
    return -1;
}

int PayloadUtil::encodePayload(std::streambuf* payload, int encoding, const qenat::Type& type, const void* object) {
    ZRK_LOG_CATEGORY("MessageUtil::encodePayload");
    const auto encodeWith = [&](auto&& encoder) {
        if (const int result = encoder.encode(payload, type, object)) {
            ZRK_LOG(ERROR) << "Failed to encode " << type.name << ": " << qenat::Printed{type, object}
                           << ", retcode: " << result << ", loggedMessages: " << encoder.loggedMessages();
            return -1;
        }
        ZRK_LOG(TRACE) << "Encoded " << type.name << ": " << qenat::Printed{type, object};
        return 0;
    };
    if (encoding == Encoding::e_XML) return encodeWith(qutxml::Encoder());
    if (encoding == Encoding::e_BER) return encodeWith(qutber::BerEncoder());
    ZRK_LOG(ERROR) << "Unsupported encoding";
    return -1;
}

int PayloadUtil::encodeMessage(qenbb::Blob* payload, MessageProlog* prolog, const qenat::Type& type,
                               const void* object) {
    qenbb::OutBlobStreamBuf stream(payload);
    if (encodePayload(&stream, prolog->encoding(), type, object) != 0) return -1;
    // This is the length of the whole blob, so bytes that it held before count too. It must wait
    // until the object has been written.
    prolog->setPayloadNumBytes(payload->length());
    return 0;
}

}  // namespace Tarnwell::apimsg
