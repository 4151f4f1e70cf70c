// The header in front of every packet: what the message is, which service it is for, how long it is, the id that
// matches a response to its request, and options. Fields stand in memory as they travel, so that loading and storing a
// header is one copy, without any allocation up to 1024 bytes.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <iosfwd>
#include <memory>
#include <streambuf>
#include <string_view>

#include "qors_bigendian.h"

namespace Tarnwell::apimsg {

class MessageProlog {
public:
    static constexpr int SHORT_FORM_LENGTH = 8;  // also the part that every header begins with
    static constexpr int HEADER_LENGTH = 20;     // without extended header, context id and options
    static constexpr int MAX_WORDS = 65535;
    static constexpr int MAX_CONTEXT_ID_WORDS = 63;

    // Of flags(); other bits have no name.
    enum Flags {
        e_PARTIAL = 1,
        e_ACK_REQUESTED = 2,
        e_SETUP_CIRCUIT = 4,
        e_SOURCE_ROUTE = 8,
        e_BUILD_ADDR_STACK = 16,
    };

    // A view of an option inside its header; every change of the header ends it.
    class Option {
    public:
        explicit Option(const char* start = nullptr) : d_start(start) {}

        int type() const { return qors::loadBigEndian<uint16_t>(d_start); }
        int numWords() const { return qors::loadBigEndian<uint16_t>(d_start + 2); }  // with the one of type and length
        std::string_view data() const { return {d_start + 4, numWords() * size_t{4} - 4}; }

        // A word of the data; 0 where there are fewer.
        uint32_t dataWord(int index = 0) const {
            return index + 1 < numWords() ? qors::loadBigEndian<uint32_t>(d_start + 4 + 4 * index) : 0;
        }

        bool operator==(const Option&) const = default;  // the same place, not equal data

    private:
        friend class MessageProlog;
        const char* d_start;
    };

    class OptionIterator {
    public:
        explicit OptionIterator(const char* position = nullptr) : d_option(position) {}

        const Option& operator*() const { return d_option; }
        const Option* operator->() const { return &d_option; }
        OptionIterator& operator++() { return *this = OptionIterator(d_option.d_start + 4 * d_option.numWords()); }
        bool operator==(const OptionIterator&) const = default;

    private:
        Option d_option;
    };

    // Returns whether it printed the option.
    using OptionPrinter = std::function<bool(std::ostream&, const Option&, int level, int spacesPerLevel)>;

    // Version 1.6, one context-id word of 0, no options and no payload.
    MessageProlog() : MessageProlog(0, 0) {}
    MessageProlog(int messageType, int serviceCode) : MessageProlog(1, 6, messageType, serviceCode) {}
    MessageProlog(int versionMajor, int versionMinor, int messageType, int serviceCode);  // 1.0 counts as 1.6
    MessageProlog(const MessageProlog& other) { *this = other; }
    MessageProlog& operator=(const MessageProlog& other);

    void reset() { *this = MessageProlog(); }

    int versionMajor() const { return image()[0] & 15; }
    int versionMinor() const { return image()[1] & 15; }
    int leadingFlags() const { return image()[1] >> 4 & 15; }
    bool isShortProlog() const { return image()[1] & SHORT_PROLOG; }  // arrived so, through a stream
    int messageType() const { return field<uint16_t>(2); }
    uint32_t packetNumBytes() const { return field<uint32_t>(4); }
    int prologNumWords() const { return field<uint16_t>(8); }
    int prologNumBytes() const { return 4 * prologNumWords(); }
    int contextIdNumWords() const { return image()[10] & 63; }
    int paddingNumBytes() const { return image()[10] >> 6 & 3; }
    int headerNumWords() const { return field<uint8_t>(11); }
    int serviceCode() const { return field<int32_t>(12); }
    int encoding() const { return image()[16] & 15; }  // of the payload
    int flags() const { return field<uint16_t>(18); }
    uint32_t contextId(int index = 0) const { return field<uint32_t>(4 * (headerNumWords() + index)); }
    uint32_t payloadNumBytes() const { return packetNumBytes() - prologNumBytes() - paddingNumBytes(); }
    int numOptions() const { return d_numOptions; }

    void setVersion(int versionMajor, int versionMinor);  // as it is given
    void setMessageType(int messageType) { setField<uint16_t>(2, static_cast<uint16_t>(messageType)); }
    void setServiceCode(int serviceCode) { setField<int32_t>(12, serviceCode); }
    void setEncoding(int encoding) { setLowHalf(16, encoding); }
    void setFlags(int flags) { setField<uint16_t>(18, static_cast<uint16_t>(flags)); }
    void setPayloadNumBytes(uint32_t count);

    // The word that encoding and flags stand in, with the bits between them, which nobody reads.
    uint32_t encodingAndFlags() const { return field<uint32_t>(16); }
    void setEncodingAndFlags(uint32_t word) { setField<uint32_t>(16, word); }

    // No change for 0 words, for more than MAX_CONTEXT_ID_WORDS, or where the header would exceed MAX_WORDS.
    void setContextId(uint32_t word) { setContextId(&word, 1); }
    void setContextId(const uint32_t* words, int count);

    // Appends an option; its data are filled up with zeros to whole words. False, and no change, where the header would
    // exceed MAX_WORDS. The data must not lie in this header.
    [[nodiscard]] bool addOption(int type, std::string_view data);
    [[nodiscard]] bool addOption(int type, uint32_t dataWord);

    OptionIterator removeOption(OptionIterator option);  // returns the one behind it; optionsEnd() is none to remove
    void removeAllOptions();

    OptionIterator optionsBegin() const {
        return OptionIterator(image() + 4 * (headerNumWords() + contextIdNumWords()));
    }
    OptionIterator optionsEnd() const { return OptionIterator(image() + prologNumBytes()); }
    OptionIterator findOption(int type) const;  // the first one; optionsEnd() if there is none
    OptionIterator findLastOption(int type) const;

    struct Options {
        OptionIterator d_begin, d_end;
        OptionIterator begin() const { return d_begin; }
        OptionIterator end() const { return d_end; }
    };
    Options options() const { return {optionsBegin(), optionsEnd()}; }

    // Returns the number of bytes that the header took, or -1 for bytes that are no header; the object then is as after
    // reset(). The length of the payload is as the sender announced it: compare it with what has arrived.
    [[nodiscard]] int load(const char* bytes, int length);
    [[nodiscard]] int load(std::streambuf* source);

    // 0, or -1 where the first 20 bytes of a header in full form can't be right.
    [[nodiscard]] static int validateHeader(const char* header);

    // The full form, as it travels, until the next change.
    std::string_view bytes() const { return {image(), static_cast<size_t>(prologNumBytes())}; }

    // Nothing is written where the bytes don't fit. The short form carries message type, version and length only.
    [[nodiscard]] bool store(char* buffer, int length, bool asShortForm) const;
    [[nodiscard]] bool store(std::streambuf* destination, bool asShortForm) const;

    std::ostream& print(std::ostream& stream, int level, int spacesPerLevel, const OptionPrinter& printer = {}) const;

    bool operator==(const MessageProlog& other) const { return bytes() == other.bytes(); }

private:
    static constexpr int SHORT_PROLOG = 0x80;
    static constexpr int BLOCK_SIZE = 1024;

    char* image() { return d_heap ? d_heap.get() : d_inline.data(); }
    const char* image() const { return d_heap ? d_heap.get() : d_inline.data(); }

    template <class Integer>
    Integer field(int offset) const {
        return qors::loadBigEndian<Integer>(image() + offset);
    }
    template <class Integer>
    void setField(int offset, Integer value) {
        qors::storeBigEndian<Integer>(image() + offset, value);
    }
    void setLowHalf(int offset, int value) {
        image()[offset] = static_cast<char>((image()[offset] & 0xf0) | (value & 15));
    }
    void setPaddingNumBytes(int count);

    void reserve(int numBytes, int numBytesKept);
    char* resizeField(int offset, int oldSize, int newSize);

    int refuse();
    int loadShortForm(const char* bytes);
    int readRest(std::streambuf* source);
    int countOptions(int numBytesThere);
    std::array<char, SHORT_FORM_LENGTH> storedStart(bool asShortForm) const;

    std::array<char, BLOCK_SIZE> d_inline;
    std::unique_ptr<char[]> d_heap;  // holds the image once that has outgrown the inline buffer
    int d_capacity = BLOCK_SIZE;
    int d_numOptions = 0;
};

inline std::ostream& operator<<(std::ostream& stream, const MessageProlog& prolog) {
    return prolog.print(stream, 0, -1);
}

}  // namespace Tarnwell::apimsg
