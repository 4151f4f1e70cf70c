// Writes a described value as BER: constructed elements without a length, so that one pass suffices.
//
//     BerEncoder encoder;
//     if (encoder.encode(&streamBuf, request) != 0) ZRK_LOG(ERROR) << encoder.loggedMessages();
//
// A type without a table writes itself: encode() calls its `int encodeBer(BerEncoder*) const`, which uses the
// operations below and BerUtil.
#pragma once

#include <streambuf>
#include <string>
#include <string_view>

#include "qenat_type.h"
#include "qutber_berconstants.h"
#include "qutber_berencoderoptions.h"
#include "qutber_berutil.h"

namespace Tarnwell::qutber {

class BerEncoder {
public:
    explicit BerEncoder(const BerEncoderOptions& options = {}) : d_options(options) {}

    // Non-zero on failure: the reason is in loggedMessages(), and some octets may have been written.
    template <class T>
    [[nodiscard]] int encode(std::streambuf* streamBuf, const T& value);
    [[nodiscard]] int encode(std::streambuf* streamBuf, const qenat::Type& type, const void* value);

    // One line for each element around a failure, from the inside out.
    const std::string& loggedMessages() const { return d_log; }
    BerConstants::Severity severity() const { return d_log.empty() ? BerConstants::e_NO_ERROR : BerConstants::e_ERROR; }

    const BerEncoderOptions& options() const { return d_options; }
    std::streambuf* streamBuf() const { return d_streamBuf; }  // during an encode
    int depth() const { return d_depth; }                      // 1 for the outermost value

    // A constructed element around whatever writeContents(), which returns 0 or a failure, writes.
    template <class Writer>
    [[nodiscard]] int encodeConstructed(int tagClass, int tagNumber, Writer&& writeContents);

    // A value by its type; encodeSimple takes numbers, strings, bytes, dates and times.
    [[nodiscard]] int encodeValue(const qenat::Type& type, const void* value, int tagClass, int tagNumber,
                                  int formattingMode);
    template <class T>
    [[nodiscard]] int encodeSimple(const T& value, int tagClass, int tagNumber);

    [[gnu::cold]] void logError(int tagClass, int tagNumber, std::string_view name = {}, int index = -1);

    // One level deeper, for a scope.
    class Nesting {
    public:
        explicit Nesting(BerEncoder* encoder) : d_depth(encoder->d_depth) { ++d_depth; }
        ~Nesting() { --d_depth; }
        Nesting(const Nesting&) = delete;
        Nesting& operator=(const Nesting&) = delete;

    private:
        int& d_depth;
    };

private:
    void start(std::streambuf* streamBuf);
    int finish(int result);

    int encodeUniversal(const qenat::Type& type, const void* value, int formattingMode);
    int encodeSequence(const qenat::Type& type, const void* sequence, int tagClass, int tagNumber);
    int encodeMember(const qenat::Member& member, int id, const void* value);
    int encodeChoice(const qenat::Type& type, const void* choice, int tagClass, int tagNumber, int formattingMode);
    int encodeArray(const qenat::Type& type, const void* array, int tagClass, int tagNumber, int formattingMode);
    int encodeNullable(const qenat::Type& type, const void* nullable, int tagClass, int tagNumber, int formattingMode);
    int encodeCharVector(const std::vector<char>& bytes, int tagClass, int tagNumber, int formattingMode);

    BerEncoderOptions d_options;
    std::streambuf* d_streamBuf{};
    int d_depth{};
    std::string d_log;
};

template <class T>
int BerEncoder::encode(std::streambuf* streamBuf, const T& value) {
    if constexpr (requires { value.encodeBer(this); }) {
        start(streamBuf);
        return finish(value.encodeBer(this));
    } else {
        return encode(streamBuf, qenat::typeOf<T>, &value);
    }
}

template <class Writer>
int BerEncoder::encodeConstructed(int tagClass, int tagNumber, Writer&& writeContents) {
    if (BerUtil::putIdentifierOctets(d_streamBuf, tagClass, BerConstants::e_CONSTRUCTED, tagNumber) != 0) return -1;
    if (BerUtil::putIndefiniteLengthOctet(d_streamBuf) != 0 || writeContents() != 0) return -1;
    return BerUtil::putEndOfContentsOctets(d_streamBuf);
}

template <class T>
int BerEncoder::encodeSimple(const T& value, int tagClass, int tagNumber) {
    if (BerUtil::putIdentifierOctets(d_streamBuf, tagClass, BerConstants::e_PRIMITIVE, tagNumber) != 0) return -1;
    return BerUtil::putValue(d_streamBuf, value, &d_options);
}

}  // namespace Tarnwell::qutber
