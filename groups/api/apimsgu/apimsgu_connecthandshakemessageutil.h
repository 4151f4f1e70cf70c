// The legacy form of the messages by which two peers introduce themselves.
#pragma once

#include <string>

#include "apimsg_connecthandshakemessage.h"
#include "apimsg_v0msgheader.h"
#include "qenbb_blob.h"

namespace Tarnwell::apimsgu {

struct ConnectHandshakeMessageUtil {
    // The message's bytes, with the header's total length set to theirs.
    static std::string create(apimsg::V0MsgHeader header, const apimsg::ConnectHandshakeMessage& message);

    // Reads the message that the data begin with, which is there whole; returns its header. Of a short body what it
    // covers is read, of features as much as there is.
    static apimsg::V0MsgHeader load(apimsg::ConnectHandshakeMessage* message, const qenbb::Blob& data);

    // Of that message only the features, for which the destination has room; returns their length.
    static int copyFeatures(const qenbb::Blob& data, char* destination);
};

}  // namespace Tarnwell::apimsgu
