/*
 * Reads and writes the trouble reports that ERRORCOMM packets carry. The header is judged first:
 * getMiscValue wants the right type, service and option before it gives out a number, and the
 * other checks compare that number with a constant. Only for a route change does isServiceDown go
 * on to parse the payload.
 */
#include "apimsg_msgutil.h"

#include <algorithm>

#include "apimsg_vocabulary.h"
#include "qenbb_blobstreambuf.h"

namespace Tarnwell::apimsg {
namespace {

constexpr int BACKEND_TIMEOUT = -2199;
constexpr int ROUTE_CHANGE = -2189;

constexpr int LIST_HEAD_LENGTH = 12;  // its last word is the number of entries
constexpr int ENTRY_LENGTH = 16;      // service code, status, and 8 bytes that nobody reads

}  // namespace

bool MsgUtil::getMiscValue(int* value, const MessageProlog& prolog) {
    if (prolog.messageType() != MessageType::ERRORCOMM || prolog.serviceCode() != ServiceCode::COMMUNICATION) {
        return false;
    }
    const auto option = prolog.findOption(OptionType::APP_V0HDR_OPTIONTYPE_MISCVALUE);
    // dataWord() is read only from an option of at least two words; a shorter one counts as
    // missing.
    if (option == prolog.optionsEnd() || option->numWords() < 2) return false;
    *value = static_cast<int>(option->dataWord());
    return true;
}

bool MsgUtil::isBackendTimeout(const MessageProlog& prolog) {
    int value = 0;
    return getMiscValue(&value, prolog) && value == BACKEND_TIMEOUT;
}

bool MsgUtil::isRouteChange(const MessageProlog& prolog) {
    int value = 0;
    return getMiscValue(&value, prolog) && value == ROUTE_CHANGE;
}

bool MsgUtil::isServiceDown(const MessageProlog& prolog, const qenbb::Blob& payload, int serviceCode) {
    // Without this check the payload of some other message would be read as a list.
    if (!isRouteChange(prolog)) return false;
    const ServiceCodeStatusList list(payload);
    return std::any_of(list.begin(), list.end(),
                       [&](const auto& entry) { return entry.serviceCode == serviceCode && entry.isDown(); });
}

void MsgUtil::setRouteChange(MessageProlog* prolog) {
    prolog->setMessageType(MessageType::ERRORCOMM);
    prolog->setServiceCode(ServiceCode::COMMUNICATION);
    (void)prolog->addOption(OptionType::APP_V0HDR_OPTIONTYPE_MISCVALUE, static_cast<uint32_t>(ROUTE_CHANGE));
}

ServiceCodeStatusList::ServiceCodeStatusList(const qenbb::Blob& payload) {
    qenbb::InBlobStreamBuf source(&payload);
    char head[LIST_HEAD_LENGTH];
    if (source.sgetn(head, LIST_HEAD_LENGTH) != LIST_HEAD_LENGTH) return;
    const int announced = qors::loadBigEndian<int32_t>(head + 8);
    char entry[ENTRY_LENGTH];
    // The count ends the list before trailing bytes, the short read where the payload ends. If 3
    // entries are announced and 32 bytes follow the head, 2 are kept; a negative count keeps none.
    for (int i = 0; i < announced && source.sgetn(entry, ENTRY_LENGTH) == ENTRY_LENGTH; ++i) {
        d_entries.push_back({qors::loadBigEndian<int32_t>(entry), qors::loadBigEndian<int32_t>(entry + 4)});
    }
}

}  // namespace Tarnwell::apimsg
