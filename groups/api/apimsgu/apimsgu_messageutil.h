// Messages between the forms in which they travel.
#pragma once

#include "apimsg_messageprolog.h"
#include "qenbb_blob.h"

namespace Tarnwell::apimsgu {

struct MessageUtil {
    // Requests and their like have a tail behind their payload in the legacy form.
    static bool isRequestType(int messageType);

    // Whether short legacy requests for this service begin with a service key.
    static bool carriesServiceKey(int serviceCode);

    // Appends the message in legacy form, with a short or a long header. -1 where the context id has more than a word,
    // which that form can't hold. Its tail holds 2 KB; options that don't fit are left out.
    [[nodiscard]] static int convertToV0(qenbb::Blob* message, const apimsg::MessageProlog& prolog,
                                         const qenbb::Blob& payload, bool asShortHeader = true);

    // Reads the legacy message that begins at the offset. The payload, which should be empty before, shares the bytes.
    // -1 for damaged messages; then both outputs are useless.
    [[nodiscard]] static int convertFromV0(apimsg::MessageProlog* prolog, qenbb::Blob* payload, const qenbb::Blob& data,
                                           int offset);

    // The same for messages of type TICKDATA, which are all payload.
    [[nodiscard]] static int convertFromV0Tick(apimsg::MessageProlog* prolog, qenbb::Blob* payload,
                                               const qenbb::Blob& data, int offset);
};

}  // namespace Tarnwell::apimsgu
