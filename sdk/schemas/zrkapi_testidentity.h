// Identities for tests of what uses them.
#pragma once

#include "apimsg_vocabulary.h"
#include "zrkapi_userhandleimpl.h"

namespace Tarnwell {

// As the network's success on that connection does. The seat type is 1.
inline void authorizeOn(const Ref<UserHandleImpl>& identity, const ConnectionContext& connection, int userNumber = 1) {
    const apimsg::IdentityRecord record{apimsg::IdentityRecord::SHORT_FORM, {.userNumber = userNumber, .seatType = 1}};
    apimsg::MessageProlog header;
    (void)header.addOption(apimsg::OptionType::PROTOCOL_OPTION_AUTH_USER_INFO, *record.store());
    identity->setAuthorization(connection, header);
}

}  // namespace Tarnwell
