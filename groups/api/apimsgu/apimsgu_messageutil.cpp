/*
 * Converts messages between the V0 form and a prolog with its payload. In V0 form a message is a
 * header, for some short headers a prefix with CPU user id and service key, the payload, and for
 * request types maybe a tail that holds further options. convertToV0 writes these parts in that
 * order, and convertFromV0 takes them apart again, so a change to one usually needs its
 * counterpart in the other. The header's misc field links them: for request types it is the offset
 * of the tail, for others a plain value. writeMessage writes the current form instead.
 */
#include "apimsgu_messageutil.h"

#include <algorithm>
#include <optional>
#include <string>

#include "apimsg_v0msgheader.h"
#include "apimsg_vocabulary.h"
#include "qenbb_blobstreambuf.h"
#include "qenbb_blobutil.h"
#include "qors_assert.h"
#include "qors_bigendian.h"
#include "qutl_log.h"

namespace Tarnwell::apimsgu {
namespace {

using apimsg::MessageProlog;
using apimsg::MessageType;
using apimsg::OptionType;
using apimsg::V0MsgHeader;
using qors::loadBigEndian;
using qors::storeBigEndian;

// A tail is its length without this word, the number of its items, and the items, each with type and length. Items are
// options, numbered from 0 on, but for one that holds the header's word of encoding and flags.
constexpr int TAIL_HEAD_LENGTH = 8;
// Bounds the value of the length word, which leaves out its own 4 bytes, so a whole tail may take
// 2052.
constexpr int MAX_TAIL_LENGTH = 2048;
// Two bytes of type and two of data length, both big-endian.
constexpr int ITEM_HEAD_LENGTH = 4;
// On reading, an item of this type sets the prolog's encoding and flags and isn't added as an
// option.
constexpr int ENCODING_AND_FLAGS_ITEM = 21;

constexpr int CPU_USER_ID_LENGTH = 4;

// Numbers an option for the tail: TAIL_OPTIONTYPE_START becomes 0. addTailItem adds the start
// again.
int itemType(int optionType) { return optionType - OptionType::TAIL_OPTIONTYPE_START; }

// The flags stand little-endian in a tail.
uint32_t swapFlags(uint32_t encodingAndFlags) {
    // Swaps the two low bytes and keeps the high half: 0x12345678 becomes 0x12347856. Doing it
    // twice restores the value, so reading and writing share it.
    return (encodingAndFlags & 0xffff0000) | (encodingAndFlags >> 8 & 0xff) | (encodingAndFlags & 0xff) << 8;
}

// Whether the payload follows a CPU user id, and maybe a service key.
bool hasPrefix(const V0MsgHeader& header) {
    // A long header has fields of its own for both, which is where convertFromV0 reads them.
    return header.isShort() && (header.type() == MessageType::CLIENTREQUEST || header.type() == MessageType::REQUEST);
}

// Collects items and puts the head before them once they are complete, since length and count are
// known just then.
class Tail {
public:
    bool add(int type, std::string_view data) {
        // The 4 is the length word, which the maximum doesn't count. An empty tail thus takes up
        // to 2052 - 8 - 4 = 2040 bytes of data, which also keeps the size within the 16 bits it is
        // stored in.
        if (TAIL_HEAD_LENGTH + d_items.size() + ITEM_HEAD_LENGTH + data.size() > 4 + MAX_TAIL_LENGTH) return false;
        char head[ITEM_HEAD_LENGTH];
        storeBigEndian<uint16_t>(head, static_cast<uint16_t>(type));
        storeBigEndian<uint16_t>(head + 2, static_cast<uint16_t>(data.size()));
        d_items.append(head, sizeof head).append(data);
        ++d_count;
        return true;
    }

    std::string bytes() const {
        char head[TAIL_HEAD_LENGTH];
        // Counts the word for the number of items and the items themselves. One item with 4 bytes
        // of data takes 8, so the word says 12 and the tail has 16 bytes in all.
        storeBigEndian<uint32_t>(head, static_cast<uint32_t>(4 + d_items.size()));
        storeBigEndian<int32_t>(head + 4, d_count);
        return std::string(head, sizeof head) + d_items;
    }

private:
    std::string d_items;
    int d_count = 0;
};

// Empty where the message needs no tail.
std::string makeTail(const MessageProlog& prolog) {
    ZRK_LOG_CATEGORY("MessageUtil::convertToV0");
    const int type = prolog.messageType(), serviceCode = prolog.serviceCode();
    // Service codes from 8192 to 9983 get no such item, even for these four message types.
    const bool tellsEncoding =
        (type == MessageType::DOWNSTREAM_SESSION_MSG || type == MessageType::UPSTREAM_SESSION_MSG ||
         type == MessageType::REQUEST || type == MessageType::RESPONSE) &&
        (serviceCode < 8192 || serviceCode > 9983);
    // For other types misc is no offset, so a reader wouldn't look for a tail. A request whose
    // options all lie outside the tail's range still gets a tail of 8 bytes, with a count of 0.
    if (!MessageUtil::isRequestType(type) || (!tellsEncoding && prolog.numOptions() == 0)) return {};

    Tail tail;
    if (tellsEncoding) {
        char word[4];
        storeBigEndian<uint32_t>(word, swapFlags(prolog.encodingAndFlags()));
        tail.add(ENCODING_AND_FLAGS_ITEM, {word, sizeof word});
    }
    for (const MessageProlog::Option& option : prolog.options()) {
        const int optionType = option.type();
        if (optionType < OptionType::TAIL_OPTIONTYPE_START || optionType > OptionType::TAIL_OPTIONTYPE_END) continue;
        // An option that doesn't fit is logged and left out; a shorter one behind it may still
        // find room.
        if (!tail.add(itemType(optionType), option.data())) {
            ZRK_LOG(WARN) << "No room in the tail for option type:" << optionType << " length:" << option.data().size();
        }
    }
    return tail.bytes();
}

void addTailItem(MessageProlog* prolog, int type, std::string_view data) {
    ZRK_LOG_CATEGORY("MessageUtil::convertFromV0");
    // Items must fill whole words. FEATURE_USAGE is the exception, and its data is handed to
    // addOption as it came.
    if (data.size() % 4 != 0) {
        if (type != itemType(OptionType::TAIL_OPTION_FEATURE_USAGE)) {
            ZRK_LOG(WARN) << "Skipping misaligned tail type:" << type << " length:" << data.size();
            return;
        }
        ZRK_LOG(WARN) << "null padding V0 FEATURE_USAGE tail:" << type << " length:" << data.size();
    }
    const int optionType = type + OptionType::TAIL_OPTIONTYPE_START;
    if (type == ENCODING_AND_FLAGS_ITEM) {
        // The load reads 4 bytes. The check above leaves multiples of 4, so empty data is the one
        // length still to be ruled out.
        if (!data.empty()) prolog->setEncodingAndFlags(swapFlags(loadBigEndian<uint32_t>(data.data())));
    } else if (optionType <=
               UINT16_MAX) {  // a larger one would pass for an option of the protocol, such as an identity
        (void)prolog->addOption(optionType, data);
    }
}

// Adds the options of the tail, as far as that can be read: a damaged one is no error.
void addTailOptions(MessageProlog* prolog, const V0MsgHeader& header, const qenbb::Blob& data, int offset) {
    // The tail begins at misc, counted from the start of the header. In 64 bits the sums below
    // can't overflow, whatever the 32-bit fields hold.
    const int64_t start = header.misc(), end = header.totalLength();
    // A misc of 0, which means no tail, also ends here, because it is less than the header's
    // length.
    if (start < header.headerLength() || start + TAIL_HEAD_LENGTH > end) return;
    char head[TAIL_HEAD_LENGTH];
    qenbb::BlobUtil::copy(head, data, static_cast<int>(offset + start), sizeof head);
    const uint32_t length = loadBigEndian<uint32_t>(head);
    const int32_t count = loadBigEndian<int32_t>(head + 4);
    // At least 4 for the count word, no more than the items buffer is made for, and no further
    // than the message reaches. With a start of 40 and a length of 12 the message needs 56 bytes.
    if (length < 4 || length > MAX_TAIL_LENGTH || start + 4 + length > end || count < 0) return;

    char items[MAX_TAIL_LENGTH];
    const int itemsLength = static_cast<int>(length) - 4;
    qenbb::BlobUtil::copy(items, data, static_cast<int>(offset + start + TAIL_HEAD_LENGTH), itemsLength);
    std::string_view rest(items, itemsLength);
    // The count is heeded only behind an item.
    for (int numLeft = std::max(count, 1); numLeft > 0 && rest.size() >= ITEM_HEAD_LENGTH; --numLeft) {
        const int type = loadBigEndian<uint16_t>(rest.data());
        const size_t dataLength = loadBigEndian<uint16_t>(rest.data() + 2);
        rest.remove_prefix(ITEM_HEAD_LENGTH);
        // An item that claims more than is left ends the reading; the options added so far stay.
        if (dataLength > rest.size()) return;
        addTailItem(prolog, type, rest.substr(0, dataLength));
        rest.remove_prefix(dataLength);
    }
}

// Reads the header of a message that lies in the data whole, and begins the prolog with it.
int startConversion(MessageProlog* prolog, V0MsgHeader* header, const qenbb::Blob& data, int offset) {
    ZRK_LOG_CATEGORY("MessageUtil::convertFromV0");
    if (parseMsgHeader(header, data, offset) != 0) return -1;
    // The total length counts from the offset on. Once it is known to fit, copies that stay within
    // it stay within the data too; bytes behind the message are no error.
    if (header->totalLength() > static_cast<uint32_t>(data.length() - offset)) {
        ZRK_LOG(WARN) << "bad payload length:" << header->msgLength();
        return -1;
    }
    // Done after both checks, so a message refused above leaves the prolog as it was. Failures
    // later in the conversion leave it partly filled.
    prolog->reset();
    prolog->setVersion(0, 0);  // by which the sender of the answer knows the form
    prolog->setMessageType(static_cast<int>(header->type()));
    prolog->setServiceCode(header->serviceCode());
    prolog->setContextId(header->id());
    return 0;
}

// Overwrites the header's length field with the length of the whole blob. The blob must therefore
// begin with the header and hold a single message.
void updateTotalLength(qenbb::Blob* message) {
    char length[4];
    storeBigEndian<int32_t>(length, message->length());
    qenbb::BlobUtil::copy(message, V0MsgHeader::TOTAL_LENGTH_OFFSET, length, sizeof length);
}

// Appends without clearing, so anything already in the payload stays in front and isn't counted in
// the prolog.
void setPayload(MessageProlog* prolog, qenbb::Blob* payload, const qenbb::Blob& data, int position, int length) {
    qenbb::BlobUtil::append(payload, data, position, length);
    prolog->setPayloadNumBytes(length);
}

}  // namespace

// Decides what misc means: the offset of a tail for these types, a plain value for the rest.
bool MessageUtil::isRequestType(int messageType) {
    switch (messageType) {
        case MessageType::CLIENTREQUEST:
        case MessageType::TRACE_SVC_RT_REQUEST:
        case MessageType::TRACE_SVC_RT_RESPONSE:
        case MessageType::DOWNSTREAM_SESSION_MSG:
        case MessageType::UPSTREAM_SESSION_MSG:
        case MessageType::REQUEST:
        case MessageType::RESPONSE:
            return true;
        default:
            return false;
    }
}

// Asked when writing and when reading, so the reader takes off exactly the prefix that the writer
// put there. A change to the list changes the layout of the message body.
bool MessageUtil::carriesServiceKey(int serviceCode) {
    static constexpr int codes[] = {3, 7, 8, 28, 30, 46};
    return std::find(std::begin(codes), std::end(codes), serviceCode) != std::end(codes);
}

int MessageUtil::convertToV0(qenbb::Blob* message, const MessageProlog& prolog, const qenbb::Blob& payload,
                             bool asShortHeader) {
    ZRK_LOG_CATEGORY("MessageUtil::convertToV0");
    // The V0 header has room for an id of one word. This is the one failure, and it comes before
    // the message is touched.
    if (prolog.contextIdNumWords() != 1) {
        ZRK_LOG(WARN) << "Contextid too long:" << prolog.contextIdNumWords();
        return -1;
    }
    V0MsgHeader header(asShortHeader);
    header.setType(prolog.messageType());
    header.setServiceCode(prolog.serviceCode());
    header.setId(prolog.contextId());

    std::optional<uint32_t> cpuUserId;
    std::string serviceKey;
    for (const MessageProlog::Option& option : prolog.options()) {
        const std::string_view data = option.data();
        if (data.empty()) continue;
        switch (option.type()) {
            case OptionType::PROTOCOL_OPTION_ADDR_PAIR:
                // A pair that is too short is passed over, and the header keeps its default.
                if (data.size() >= V0MsgHeader::ADDRESS_PAIR_LENGTH) header.setAddressPair(data);
                break;
            case OptionType::PROTOCOL_OPTION_TIMEOUT:
                header.setTimeOut(option.dataWord());
                break;
            case OptionType::PROTOCOL_OPTION_SERVICE_KEY:
                serviceKey = data;
                break;
            case OptionType::APP_V0HDR_OPTIONTYPE_MISCVALUE:
                header.setMisc(static_cast<int32_t>(option.dataWord()));
                break;
            case OptionType::APP_V0HDR_OPTIONTYPE_CPUSERID1:
                // Here the first option wins, while for the other types in this switch a later one
                // replaces an earlier one.
                if (!cpuUserId) cpuUserId = option.dataWord();
                break;
            default:
                break;
        }
    }
    // Cuts a longer key or fills a shorter one with zeros, because the header and the prefix both
    // hold it at a fixed width.
    serviceKey.resize(V0MsgHeader::SERVICE_KEY_LENGTH);
    header.setServiceKey(serviceKey);
    header.setCpuUserId(cpuUserId.value_or(0));

    std::string prefix;
    if (hasPrefix(header)) {
        char id[CPU_USER_ID_LENGTH];
        storeBigEndian<uint32_t>(id, cpuUserId.value_or(0));
        // Copying the big-endian bytes backwards turns them around: 0x01020304 goes out as 04 03
        // 02 01.
        prefix.assign(std::rbegin(id), std::rend(id));  // little-endian
        if (carriesServiceKey(prolog.serviceCode())) prefix += serviceKey;
    }
    const std::string tail = makeTail(prolog);
    // Replaces a misc taken from an option above. With a prefix of 4 bytes and a payload of 100,
    // the tail begins 104 bytes behind the header.
    if (!tail.empty()) header.setMisc(static_cast<int32_t>(header.headerLength() + prefix.size() + payload.length()));

    message->removeAll();
    qenbb::BlobUtil::append(message, header.bytes().data(), 0, header.headerLength());
    // The header must be in the message by now, since appendV0Data corrects its length field. That
    // happens for empty parts too, so the length is right even for a bare header.
    appendV0Data(message, prefix);
    appendV0Data(message, payload);
    appendV0Data(message, tail);
    return 0;
}

// Works on a message that already starts with a V0 header, and leaves it consistent after each
// call, so more can be appended.
void MessageUtil::appendV0Data(qenbb::Blob* message, std::string_view data) {
    qenbb::BlobUtil::append(message, data.data(), 0, static_cast<int>(data.size()));
    updateTotalLength(message);
}

void MessageUtil::appendV0Data(qenbb::Blob* message, const qenbb::Blob& data) {
    qenbb::BlobUtil::append(message, data, 0, data.length());
    updateTotalLength(message);
}

// Appends the payload to the given blob and starts the prolog afresh. On -1 nothing has been
// appended, but the prolog may already hold type, id and options.
int MessageUtil::convertFromV0(MessageProlog* prolog, qenbb::Blob* payload, const qenbb::Blob& data, int offset) {
    ZRK_LOG_CATEGORY("MessageUtil::convertFromV0");
    V0MsgHeader header;
    if (startConversion(prolog, &header, data, offset) != 0) return -1;

    const bool isRequest = isRequestType(static_cast<int>(header.type()));
    int64_t length = header.msgLength();
    if (isRequest) {
        addTailOptions(prolog, header, data, offset);
        // A tail right behind the header counts as none: the whole body is payload.
        const int64_t lengthBeforeTail = int64_t{header.misc()} - header.headerLength();
        if (header.misc() > 0 && lengthBeforeTail != 0) {
            // Refuses a tail that would begin inside the header or behind the end of the message.
            // Where the offset is the header's length plus 104 and the body has 120 bytes, 104 are
            // left for prefix and payload.
            if (lengthBeforeTail < 0 || lengthBeforeTail > length) {
                ZRK_LOG(WARN) << "bad payload length:" << lengthBeforeTail;
                return -1;
            }
            length = lengthBeforeTail;
        }
    }

    int position = offset + header.headerLength();
    // Moves position and length together, so what they describe is the part still unread. It
    // checks nothing itself; the length has to be compared before each call.
    const auto read = [&](char* destination, int count) {
        qenbb::BlobUtil::copy(destination, data, position, count);
        position += count;
        length -= count;
    };
    if (hasPrefix(header)) {
        char id[CPU_USER_ID_LENGTH] = {};
        char serviceKey[V0MsgHeader::SERVICE_KEY_LENGTH] = {};
        // Noted before the first read, because the length may be 0 after it as well. With an empty
        // body the id and, where one is due, the key become options made of zeros instead of
        // errors.
        const bool isEmpty = length == 0;
        if (!isEmpty) {
            if (length < CPU_USER_ID_LENGTH) {
                ZRK_LOG(WARN) << "Short CLIENTREQUEST, too short! len=" << length;
                return -1;
            }
            read(id, CPU_USER_ID_LENGTH);
        }
        // Turns the little-endian id back into the big-endian order that convertToV0 started from.
        std::reverse(std::begin(id), std::end(id));
        (void)prolog->addOption(OptionType::APP_V0HDR_OPTIONTYPE_CPUSERID1, std::string_view(id, sizeof id));
        if (carriesServiceKey(header.serviceCode())) {
            if (!isEmpty) {
                if (length < V0MsgHeader::SERVICE_KEY_LENGTH) {
                    ZRK_LOG(WARN) << "Payload not big enough:" << length;
                    return -1;
                }
                read(serviceKey, V0MsgHeader::SERVICE_KEY_LENGTH);
            }
            (void)prolog->addOption(OptionType::PROTOCOL_OPTION_SERVICE_KEY, {serviceKey, sizeof serviceKey});
        }
    }
    if (!header.isShort()) {
        const auto addressPair = header.addressPair();
        // A pair of zeros counts as not given and adds no option. The service key below is added
        // in any case.
        if (std::any_of(addressPair.begin(), addressPair.end(), [](char byte) { return byte != 0; })) {
            (void)prolog->addOption(OptionType::PROTOCOL_OPTION_ADDR_PAIR, {addressPair.data(), addressPair.size()});
        }
        (void)prolog->addOption(OptionType::PROTOCOL_OPTION_SERVICE_KEY, header.serviceKey());
        if (header.cpuUserId() != 0) {
            (void)prolog->addOption(OptionType::APP_V0HDR_OPTIONTYPE_CPUSERID1, header.cpuUserId());
        }
    }
    // For requests misc has served as the tail's offset and would mean nothing to the receiver.
    if (!isRequest)
        (void)prolog->addOption(OptionType::APP_V0HDR_OPTIONTYPE_MISCVALUE, static_cast<uint32_t>(header.misc()));
    if (header.timeOut() != 0) (void)prolog->addOption(OptionType::PROTOCOL_OPTION_TIMEOUT, header.timeOut());

    // What is left now begins behind the prefix and ends before the tail.
    setPayload(prolog, payload, data, position, static_cast<int>(length));
    return 0;
}

// Takes the whole body as payload and looks for no prefix, tail or header options. A message
// without a body gives -1, by which time the prolog has been started.
int MessageUtil::convertFromV0Tick(MessageProlog* prolog, qenbb::Blob* payload, const qenbb::Blob& data, int offset) {
    V0MsgHeader header;
    if (startConversion(prolog, &header, data, offset) != 0 || header.msgLength() == 0) return -1;
    setPayload(prolog, payload, data, offset + header.headerLength(), static_cast<int>(header.msgLength()));
    return 0;
}

void MessageUtil::writeMessage(qenbb::Blob* message, const MessageProlog& prolog, std::string_view payload) {
    // The caller must have set the payload's length in the prolog beforehand, since the prolog is
    // written ahead of the payload it describes.
    QORS_ASSERT(prolog.payloadNumBytes() == payload.size());
    qenbb::OutBlobStreamBuf stream(message);
    (void)prolog.store(&stream, false);
    stream.sputn(payload.data(), static_cast<std::streamsize>(payload.size()));
    // The zeros come last, behind the payload, as many as the prolog asks for.
    for (int i = 0; i < prolog.paddingNumBytes(); ++i) stream.sputc('\0');
}

}  // namespace Tarnwell::apimsgu
