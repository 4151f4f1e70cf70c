// Writes a described value as an XML document.
//
//     Encoder encoder;
//     if (encoder.encode(&streamBuf, request) != 0) ZRK_LOG(ERROR) << encoder.loggedMessages();
#pragma once

#include <iosfwd>
#include <string>
#include <string_view>

#include "qenat_type.h"
#include "qutxml_encoderoptions.h"
#include "qutxml_formatter.h"

namespace Tarnwell::qutxml {

class Encoder {
public:
    // The log of a failure is copied to the stream.
    explicit Encoder(const EncoderOptions& options = {}, std::ostream* errorStream = nullptr)
        : d_options(options), d_errorStream(errorStream) {}

    // Non-zero on failure: the reason is in loggedMessages(), and nothing has been written unless the stream buffer
    // took only a part.
    template <class T>
    [[nodiscard]] int encode(std::streambuf* output, const T& value) {
        return encode(output, qenat::typeOf<T>, &value);
    }
    [[nodiscard]] int encode(std::streambuf* output, const qenat::Type& type, const void* value);

    // In the formatter's layout, whatever the options say of it. After a failure its text is not to be used.
    template <class T>
    [[nodiscard]] int encode(Formatter* formatter, const T& value) {
        return encodeRoot(formatter, qenat::typeOf<T>, &value);
    }

    // One line for each element around a failure, from the inside out.
    const std::string& loggedMessages() const { return d_log; }

    // Returns -1.
    [[gnu::cold]] int logError(std::string_view message, std::string_view name, int formattingMode, int index = -1);

private:
    int encodeRoot(Formatter* formatter, const qenat::Type& type, const void* value);
    int failRoot(const qenat::Type& type);
    std::string_view rootTag(const qenat::Type& type) const {
        return d_options.tag.empty() ? type.name : d_options.tag;
    }
    int encodeNamespaces();
    int encodeAttribute(std::string_view name, const qenat::Type& type, const void* value, int formattingMode);

    int encodeValue(const qenat::Type& type, const void* value, std::string_view name, int formattingMode);
    int encodeSequence(const qenat::Type& type, const void* sequence, std::string_view name, int formattingMode);
    int encodeContents(const qenat::Type& type, const void* sequence);
    int encodeAttributes(const qenat::Type& type, const void* sequence);
    int encodeMembers(const qenat::Type& type, const void* sequence);
    int encodeChoice(const qenat::Type& type, const void* choice, std::string_view name, int formattingMode);
    int encodeSelection(const qenat::Type& type, const void* choice, int formattingMode);
    int encodeArray(const qenat::Type& type, const void* array, std::string_view name, int formattingMode);
    int encodeBytes(const std::vector<char>& bytes, std::string_view name, int formattingMode);
    int encodeList(const qenat::Type& type, const void* array, std::string_view name, int formattingMode);
    int encodeText(const qenat::Type& type, const void* value, std::string_view name, int formattingMode);
    void encodeNil(std::string_view name);

    EncoderOptions d_options;
    std::ostream* d_errorStream;
    Formatter* d_formatter{};  // during an encode
    std::string d_attributeValue;
    std::string d_log;
};

}  // namespace Tarnwell::qutxml
