/*
 * Keeps a packet header as one image in network byte order and edits it in place. The constructor
 * lays down a valid 24-byte image; context id and options change their size through resizeField(),
 * which moves the bytes behind them and adapts both length fields, while reserve() supplies
 * memory. Both load() overloads check the fixed part first, then walk the options with
 * countOptions(), and leave bad input to refuse(). The number of options is kept outside the
 * image, so code that adds, drops or loads options has to update it too.
 */
#include "apimsg_messageprolog.h"

#include <algorithm>
#include <cstring>
#include <ostream>

#include "apimsg_vocabulary.h"
#include "qenb_print.h"
#include "qorim_printer.h"
#include "qutl_log.h"

namespace Tarnwell::apimsg {
namespace {

ZRK_LOG_CATEGORY("MessageProlog::load");

// The form bit is the top one of the second byte, so at least two bytes must be there.
bool isShortForm(const char* header) { return header[1] & 0x80; }

// Writes the names of the bits set, from the lowest one on. Bits without a name have a null one.
void printFlags(std::ostream& stream, int flags, std::initializer_list<const char*> names) {
    if (flags == 0) {
        stream << "none";
        return;
    }
    stream << '[';
    for (const char* name : names) {
        if (name && flags & 1) stream << name << ' ';
        // Shifts for a null name too, which keeps names and bits aligned. Where only unnamed bits
        // are set, the result is "[]".
        flags >>= 1;
    }
    stream << ']';
}

}  // namespace

MessageProlog::MessageProlog(int versionMajor, int versionMinor, int messageType, int serviceCode) {
    // Packet of 24 bytes, prolog of 6 words, one context-id word, header of 5 words. The inline
    // buffer starts uninitialized and setVersion() keeps the high halves of its bytes, so this
    // copy must precede the setters.
    static constexpr char header[HEADER_LENGTH + 4] = {0, 0, 0, 0, 0, 0, 0, 24, 0, 6, 1, 5};
    std::copy(std::begin(header), std::end(header), image());
    // Masked because loadShortForm() passes the raw second byte, with form and padding bits: 0x80
    // is minor version 0 and becomes 6.
    const bool isFirst = (versionMajor & 15) == 1 && (versionMinor & 15) == 0;
    setVersion(versionMajor, isFirst ? 6 : versionMinor);
    setMessageType(messageType);
    setServiceCode(serviceCode);
}

// The copy constructor and reset() rest on this. Growing keeps no old bytes, as the whole image is
// overwritten; a larger buffer stays in use for a smaller header.
MessageProlog& MessageProlog::operator=(const MessageProlog& other) {
    if (this != &other) {
        reserve(other.prologNumBytes(), 0);
        std::memcpy(image(), other.image(), other.prologNumBytes());
        d_numOptions = other.d_numOptions;
    }
    return *this;
}

void MessageProlog::setVersion(int versionMajor, int versionMinor) {
    setLowHalf(0, versionMajor);
    setLowHalf(1, versionMinor);
}

// The padding, 0 to 3, shares its byte with the number of context-id words in the low six bits,
// which is therefore written back.
void MessageProlog::setPaddingNumBytes(int count) { image()[10] = static_cast<char>(contextIdNumWords() | count << 6); }

void MessageProlog::setPayloadNumBytes(uint32_t count) {
    // The distance to the next multiple of four: 5 bytes get 3, so that a header of 24 bytes
    // announces 24 + 5 + 3 = 32.
    const int padding = -count & 3;
    setField<uint32_t>(4, prologNumBytes() + count + padding);
    setPaddingNumBytes(padding);
}

void MessageProlog::setContextId(const uint32_t* words, int count) {
    if (count <= 0 || count > MAX_CONTEXT_ID_WORDS) return;
    if (prologNumWords() - contextIdNumWords() + count > MAX_WORDS) return;
    char* const field = resizeField(4 * headerNumWords(), 4 * contextIdNumWords(), 4 * count);
    for (int i = 0; i < count; ++i) qors::storeBigEndian<uint32_t>(field + 4 * i, words[i]);
    // Stored last, because the call of resizeField() above needs the old count to find what
    // follows the field.
    image()[10] = static_cast<char>(paddingNumBytes() << 6 | count);
}

// Carries over the first numBytesKept bytes; what lies behind them is uninitialized after a move.
// Pointers into the image don't survive one.
void MessageProlog::reserve(int numBytes, int numBytesKept) {
    if (numBytes <= d_capacity) return;
    // Whole blocks: 1025 bytes take 2048.
    const int capacity = (numBytes + BLOCK_SIZE - 1) / BLOCK_SIZE * BLOCK_SIZE;
    auto heap = std::make_unique_for_overwrite<char[]>(capacity);
    // image() is still the old buffer here; the assignment below frees it.
    std::memcpy(heap.get(), image(), numBytesKept);
    d_heap = std::move(heap);
    d_capacity = capacity;
}

// Moves what follows the field, and adapts the lengths. Returns the field, which the caller fills.
char* MessageProlog::resizeField(int offset, int oldSize, int newSize) {
    const int numBytes = prologNumBytes();
    const int growth = newSize - oldSize;
    if (growth != 0) {
        reserve(numBytes + growth, numBytes);
        // Computed after reserve(), which may have moved the image.
        char* const end = image() + offset + oldSize;
        // The ranges can overlap. When the context id grows from one word to three, the bytes at
        // offset 24 go to 32.
        std::memmove(end + growth, end, numBytes - offset - oldSize);
        setField<uint16_t>(8, static_cast<uint16_t>((numBytes + growth) / 4));
        // The packet grows by as much as the prolog, so payloadNumBytes() stays the same. A
        // negative growth works out through unsigned wraparound.
        setField<uint32_t>(4, packetNumBytes() + growth);
    }
    return image() + offset;
}

bool MessageProlog::addOption(int type, std::string_view data) {
    // One word for type and length, then the data rounded up: 5 bytes take 1 + 2 = 3 words, empty
    // data take 1.
    const size_t numWords = 1 + (data.size() + 3) / 4;
    if (numWords > static_cast<size_t>(MAX_WORDS - prologNumWords())) return false;

    char* const option = resizeField(prologNumBytes(), 0, static_cast<int>(4 * numWords));
    qors::storeBigEndian<uint16_t>(option, static_cast<uint16_t>(type));
    qors::storeBigEndian<uint16_t>(option + 2, static_cast<uint16_t>(numWords));
    char* const end = std::copy(data.begin(), data.end(), option + 4);
    std::fill(end, option + 4 * numWords, '\0');
    ++d_numOptions;
    return true;
}

bool MessageProlog::addOption(int type, uint32_t dataWord) {
    char data[4];
    // Big-endian, as Option::dataWord() reads it back.
    qors::storeBigEndian<uint32_t>(data, dataWord);
    return addOption(type, std::string_view(data, sizeof data));
}

MessageProlog::OptionIterator MessageProlog::removeOption(OptionIterator option) {
    if (option == optionsEnd()) return option;
    const int offset = static_cast<int>(option->d_start - image());
    --d_numOptions;
    // The next option slides into the gap, so the same offset is where a loop goes on; a further
    // ++ would skip one.
    return OptionIterator(resizeField(offset, 4 * option->numWords(), 0));
}

void MessageProlog::removeAllOptions() {
    const int offset = 4 * (headerNumWords() + contextIdNumWords());
    resizeField(offset, prologNumBytes() - offset, 0);
    d_numOptions = 0;
}

MessageProlog::OptionIterator MessageProlog::findOption(int type) const {
    OptionIterator option = optionsBegin();
    while (option != optionsEnd() && option->type() != type) ++option;
    return option;
}

// Walks to the end, since an option tells where the next one starts but not where the previous one
// did.
MessageProlog::OptionIterator MessageProlog::findLastOption(int type) const {
    OptionIterator last = optionsEnd();
    for (OptionIterator option = optionsBegin(); option != optionsEnd(); ++option) {
        if (option->type() == type) last = option;
    }
    return last;
}

// Ensures what later steps rely on: the options start within the prolog, and payloadNumBytes()
// can't wrap below zero. The options themselves are left to countOptions().
int MessageProlog::validateHeader(const char* header) {
    const uint32_t packetNumBytes = qors::loadBigEndian<uint32_t>(header + 4);
    const uint32_t prologNumWords = qors::loadBigEndian<uint16_t>(header + 8);
    const uint32_t contextIdNumWords = header[10] & 63;
    // Masked after the shift, because a signed char brings copies of its sign bit along.
    const uint32_t paddingNumBytes = header[10] >> 6 & 3;
    const uint32_t headerNumWords = static_cast<unsigned char>(header[11]);
    const bool isValid = 4 * headerNumWords >= HEADER_LENGTH && contextIdNumWords > 0 &&
                         contextIdNumWords < headerNumWords &&  // no sender uses a longer one
                         headerNumWords + contextIdNumWords <= prologNumWords &&
                         4 * prologNumWords + paddingNumBytes <= packetNumBytes;
    return isValid ? 0 : -1;
}

int MessageProlog::refuse() {
    reset();
    return -1;
}

int MessageProlog::loadShortForm(const char* bytes) {
    *this = MessageProlog(bytes[0], bytes[1], qors::loadBigEndian<uint16_t>(bytes + 2), 0);
    // 0xa6, for example, is the form bit 0x80, padding 1 and minor version 6.
    const int paddingNumBytes = bytes[1] >> 5 & 3;
    // Signed and wide, so that a length below 8 turns negative and is refused. A length of 16
    // leaves 8 bytes behind, which makes a full packet of 24 + 8 = 32.
    const int64_t numBytesBehind = int64_t{qors::loadBigEndian<uint32_t>(bytes + 4)} - SHORT_FORM_LENGTH;
    const int64_t packetNumBytes = prologNumBytes() + numBytesBehind;
    if (numBytesBehind < paddingNumBytes || packetNumBytes > UINT32_MAX) return refuse();
    setField<uint32_t>(4, static_cast<uint32_t>(packetNumBytes));
    setPaddingNumBytes(paddingNumBytes);
    return SHORT_FORM_LENGTH;
}

int MessageProlog::load(const char* bytes, int length) {
    if (length < SHORT_FORM_LENGTH) return refuse();
    if (isShortForm(bytes)) return loadShortForm(bytes);
    if (length < HEADER_LENGTH || validateHeader(bytes) != 0) {
        ZRK_LOG(TRACE) << "Header validation failed";
        return refuse();
    }
    const int numBytes = 4 * qors::loadBigEndian<uint16_t>(bytes + 8);
    if (numBytes > length) {
        ZRK_LOG(TRACE) << "Not enough bytes";
        return refuse();
    }
    reserve(numBytes, 0);
    std::memcpy(image(), bytes, numBytes);
    // The options must end exactly where the prolog does. A length of zero or one past the end
    // stops the count earlier.
    return countOptions(numBytes) == numBytes ? numBytes : refuse();
}

// Takes eight bytes first, because a short header ends there and the payload follows. Bytes taken
// from the stream aren't put back on failure.
int MessageProlog::load(std::streambuf* source) {
    char header[HEADER_LENGTH];
    if (source->sgetn(header, SHORT_FORM_LENGTH) != SHORT_FORM_LENGTH) return refuse();
    if (isShortForm(header)) {
        const int result = loadShortForm(header);
        if (result > 0) std::copy_n(header, 2, image());  // version and form as they came
        return result;
    }
    const auto headerSize =
        SHORT_FORM_LENGTH + source->sgetn(header + SHORT_FORM_LENGTH, HEADER_LENGTH - SHORT_FORM_LENGTH);
    if (headerSize < HEADER_LENGTH || validateHeader(header) != 0) {
        ZRK_LOG(TRACE) << "Header validation failed. ssize: " << headerSize;
        return refuse();
    }

    // From here on the accessors describe the new header, which readRest() and the checks below
    // need.
    std::memcpy(image(), header, HEADER_LENGTH);
    const int numBytesThere = readRest(source);
    if (4 * headerNumWords() > HEADER_LENGTH) {
        ZRK_LOG(TRACE) << "Extended header present: size=" << headerNumWords();
    }
    // The checks follow the order of the parts, so the record names the first one that is
    // incomplete.
    if (numBytesThere < 4 * headerNumWords()) {
        ZRK_LOG(TRACE) << "Failed to reading extended header";
        return refuse();
    }
    if (numBytesThere < 4 * (headerNumWords() + contextIdNumWords())) {
        ZRK_LOG(TRACE) << "Failed to reading contextid";
        return refuse();
    }
    const int end = countOptions(numBytesThere);
    if (end == prologNumBytes()) {
        if (d_numOptions > 0) ZRK_LOG(TRACE) << "numOptions=" << d_numOptions;
        return end;
    }
    const Option damaged(image() + end);
    // Less than a word may have arrived, so this must be tested before numWords() reads the
    // length.
    if (numBytesThere - end < 4 || damaged.numWords() == 0) {
        ZRK_LOG(TRACE) << "Can't readin option";
    } else if (end + 4 * damaged.numWords() > prologNumBytes()) {
        ZRK_LOG(TRACE) << "Bad option length:" << damaged.numWords() << " type=" << damaged.type();
    } else {
        // The option would fit the prolog, so the stream ended inside its data.
        ZRK_LOG(TRACE) << "Failed to readin option data";
    }
    return refuse();
}

// Reads what follows the first 20 bytes, and takes memory only as that arrives. Returns how many bytes the image holds.
int MessageProlog::readRest(std::streambuf* source) {
    const int numBytes = prologNumBytes();
    int numBytesThere = HEADER_LENGTH;
    while (true) {
        const int wanted = std::min(numBytes, d_capacity);
        numBytesThere += static_cast<int>(source->sgetn(image() + numBytesThere, wanted - numBytesThere));
        if (numBytesThere < wanted || numBytesThere == numBytes) return numBytesThere;
        // The buffer is full and the header isn't, so this does enlarge it. A prolog of 5000 bytes
        // is read up to 1024, 2048, 4096 and then 5000.
        reserve(std::min(numBytes, 2 * numBytesThere), numBytesThere);
    }
}

// Counts the options up to one that is damaged or hasn't arrived whole. Returns the offset behind them.
int MessageProlog::countOptions(int numBytesThere) {
    d_numOptions = 0;
    int position = 4 * (headerNumWords() + contextIdNumWords());
    while (numBytesThere - position >= 4) {
        const int length = 4 * Option(image() + position).numWords();
        // A length of zero would hold the loop at the same position forever.
        if (length == 0 || length > numBytesThere - position) break;
        position += length;
        ++d_numOptions;
    }
    return position;
}

// The first bytes as they travel: the whole header in short form.
std::array<char, MessageProlog::SHORT_FORM_LENGTH> MessageProlog::storedStart(bool asShortForm) const {
    std::array<char, SHORT_FORM_LENGTH> start;
    std::copy_n(image(), start.size(), start.begin());
    if (asShortForm) {
        start[1] = static_cast<char>(SHORT_PROLOG | paddingNumBytes() << 5 | versionMinor());
        // Counts the short header and what follows the prolog: 32 - 24 + 8 = 16.
        qors::storeBigEndian<uint32_t>(&start[4], packetNumBytes() - prologNumBytes() + SHORT_FORM_LENGTH);
    } else if (isShortProlog()) {
        start[1] = static_cast<char>(versionMinor());  // else the peer would read a short one
    }
    return start;
}

bool MessageProlog::store(char* buffer, int length, bool asShortForm) const {
    const int numBytes = asShortForm ? SHORT_FORM_LENGTH : prologNumBytes();
    if (length < numBytes) return false;
    const auto start = storedStart(asShortForm);
    buffer = std::copy(start.begin(), start.end(), buffer);
    // An empty range in short form, where the start is everything.
    std::copy(image() + start.size(), image() + numBytes, buffer);
    return true;
}

bool MessageProlog::store(std::streambuf* destination, bool asShortForm) const {
    const auto start = storedStart(asShortForm);
    if (destination->sputn(start.data(), SHORT_FORM_LENGTH) != SHORT_FORM_LENGTH) return false;
    const int numBytesLeft = asShortForm ? 0 : prologNumBytes() - SHORT_FORM_LENGTH;
    return destination->sputn(image() + SHORT_FORM_LENGTH, numBytesLeft) == numBytesLeft;
}

// A negative spacesPerLevel gives a single line without a line break at the end. A negative level
// indents like its absolute value, except that the first line begins where the stream stands.
std::ostream& MessageProlog::print(std::ostream& stream, int level, int spacesPerLevel,
                                   const OptionPrinter& printer) const {
    // Widened first, as the absolute value of the lowest int doesn't fit an int.
    const int64_t spaces = std::abs(int64_t{spacesPerLevel});
    const int64_t indentation = std::abs(int64_t{level}) * spaces;
    const auto startLine = [&](int64_t blanks) -> std::ostream& {
        if (spacesPerLevel < 0) return stream << ' ';
        qorim::writeBlanks(stream << '\n', blanks);
        return stream;
    };
    const auto field = [&](const char* name) -> std::ostream& {
        return startLine(indentation + spaces) << name << " = ";
    };

    if (level > 0) qorim::writeBlanks(stream, indentation);
    stream << "MessageProlog = [";
    field("Version") << versionMajor() << '.' << versionMinor();
    field("messageType") << messageType() << '(' << MessageType::toString(messageType()) << ')';
    field("serviceCode") << serviceCode() << '(' << ServiceCode::toString(serviceCode()) << ')';
    field("packetNumBytes") << packetNumBytes();
    field("prologNumWords") << prologNumWords();
    field("headerNumWords") << headerNumWords();
    field("payloadNumBytes") << payloadNumBytes();
    field("contextId");
    if (contextIdNumWords() == 1) {
        stream << contextId();
    } else {
        for (int i = 4 * headerNumWords(); i < 4 * (headerNumWords() + contextIdNumWords()); ++i) {
            qenb::Print::singleLineHexDump(stream, {image() + i, 1}) << ' ';
        }
    }
    field("flags");
    printFlags(stream, flags(), {"partial", "ackRequested", "setupCircuit", "sourceRoute", "buildAddrStack"});
    field("leadingFlags");
    printFlags(stream, leadingFlags(), {nullptr, nullptr, nullptr, "shortProlog"});
    if (printer) {
        for (const Option& option : options()) {
            startLine(indentation + spaces);
            if (!printer(stream, option, level, spacesPerLevel)) {
                // Gives the type and the number of data words, not the data. Without a printer,
                // options don't appear at all.
                stream << "[optionType = " << option.type() << ", optionNumWords = " << option.numWords() - 1 << ']';
            }
        }
    }
    return startLine(indentation) << (spacesPerLevel < 0 ? "]" : "]\n");
}

}  // namespace Tarnwell::apimsg
