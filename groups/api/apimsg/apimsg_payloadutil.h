// Control messages as payloads, in the encoding that the header names. Every function returns 0, or -1 after it has
// logged what was wrong.
#pragma once

#include <streambuf>
#include <utility>

#include "apimsg_messageprolog.h"
#include "qenat_type.h"
#include "qenbb_blob.h"

namespace Tarnwell::apimsg {

class PayloadUtil {
public:
    // A failure leaves the object alone. What the XML decoder says of it quotes the document, so it isn't logged where
    // that holds secrets.
    template <class T>
    [[nodiscard]] static int decodePayload(T* object, int encoding, std::streambuf* payload,
                                           bool holdsSecrets = false) {
        T decoded;
        if (decodePayload(qenat::typeOf<T>, &decoded, encoding, payload, holdsSecrets) != 0) return -1;
        *object = std::move(decoded);
        return 0;
    }

    // A failure may leave a part of the object in the payload.
    template <class T>
    [[nodiscard]] static int encodePayload(std::streambuf* payload, int encoding, const T& object) {
        return encodePayload(payload, encoding, qenat::typeOf<T>, &object);
    }

    // Appends the object in the encoding that the header names, and tells the header the length of the payload. A
    // failure leaves the header alone.
    template <class T>
    [[nodiscard]] static int encodeMessage(qenbb::Blob* payload, MessageProlog* prolog, const T& object) {
        return encodeMessage(payload, prolog, qenat::typeOf<T>, &object);
    }

private:
    static int decodePayload(const qenat::Type& type, void* newObject, int encoding, std::streambuf* payload,
                             bool holdsSecrets);
    static int encodePayload(std::streambuf* payload, int encoding, const qenat::Type& type, const void* object);
    static int encodeMessage(qenbb::Blob* payload, MessageProlog* prolog, const qenat::Type& type, const void* object);
};

}  // namespace Tarnwell::apimsg
