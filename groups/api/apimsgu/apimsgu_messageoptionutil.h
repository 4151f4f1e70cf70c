// Who has sent a message, from the options of its header.
#pragma once

#include "apimsg_identityrecord.h"
#include "apimsg_messageoptionapiidentwireformat.h"
#include "apimsg_messageoptiontypes.h"
#include "apimsg_messageprolog.h"

namespace Tarnwell::apimsgu {

struct MessageOptionUtil {
    // 0, -1 for a damaged identification, -2 for a record that is too short, -3 for one of an unknown product, -4 for
    // no identification at all. The option should be a new one. Tells whether the record of an older sender was used.
    [[nodiscard]] static int getIdentification(apimsg::IdentificationOption* identification,
                                               const apimsg::MessageProlog& prolog, bool* isApiIdent = nullptr);

    // In whose name it was sent. None where the header doesn't say, or says it wrongly; that is logged.
    static std::optional<apimsg::IdentityRecord> getAuthUserInfo(const apimsg::MessageProlog& prolog);

    // No change where the header has no room, or the record can't be written.
    static void putAuthUserInfo(apimsg::MessageProlog* prolog, const apimsg::IdentityRecord& record);
    static void putApiIdent(apimsg::MessageProlog* prolog, const apimsg::MessageOptionApiIdentWireFormat& record);
};

}  // namespace Tarnwell::apimsgu
