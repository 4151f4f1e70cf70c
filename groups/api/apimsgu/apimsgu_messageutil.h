// Messages between the forms in which they travel; what encodes and decodes payloads comes from apimsg::PayloadUtil.
#pragma once

#include <string_view>

#include "apimsg_messageprolog.h"
#include "apimsg_payloadutil.h"
#include "qenbb_blob.h"

namespace Tarnwell::apimsgu {

struct MessageUtil : apimsg::PayloadUtil {
    // Requests and their like have a tail behind their payload in the legacy form.
    static bool isRequestType(int messageType);

    // Whether short legacy requests for this service begin with a service key.
    static bool carriesServiceKey(int serviceCode);

    // Fills the blob with the message in legacy form, with a short or a long header. -1 where the context id has more
    // than a word, which that form can't hold. Its tail holds 2 KB; options that don't fit are left out.
    [[nodiscard]] static int convertToV0(qenbb::Blob* message, const apimsg::MessageProlog& prolog,
                                         const qenbb::Blob& payload, bool asShortHeader = true);

    // Lengthens a legacy message that fills the blob, and tells its header. The bytes of a blob are shared.
    static void appendV0Data(qenbb::Blob* message, std::string_view data);
    static void appendV0Data(qenbb::Blob* message, const qenbb::Blob& data);

    // Reads the legacy message that begins at the offset. The payload, which should be empty before, shares the bytes.
    // -1 for damaged messages; then both outputs are useless.
    [[nodiscard]] static int convertFromV0(apimsg::MessageProlog* prolog, qenbb::Blob* payload, const qenbb::Blob& data,
                                           int offset);

    // The same for messages of type TICKDATA, which are all payload.
    [[nodiscard]] static int convertFromV0Tick(apimsg::MessageProlog* prolog, qenbb::Blob* payload,
                                               const qenbb::Blob& data, int offset);

    // Appends header, payload and padding. The header must have been told the length of the payload.
    static void writeMessage(qenbb::Blob* message, const apimsg::MessageProlog& prolog, std::string_view payload = {});

    // What can be written to a stream to see a message; see apimsgu_messagedumper.h and its neighbour.
    class MessageHexDumper;
    class SubscriptionDataDumper;
    class SubscriptionDataEventDumper;
    class TickDataDumper;
    class TickDumper;
    class TraceOptionPrinter;
};

}  // namespace Tarnwell::apimsgu
