// Writes a described value as an XML document.
//
//     Encoder encoder;
//     if (encoder.encode(&streamBuf, request) != 0) ZRK_LOG(ERROR) << encoder.loggedMessages();
#pragma once

#include <streambuf>
#include <string>
#include <string_view>

#include "qenat_type.h"
#include "qutxml_encoderoptions.h"
#include "qutxml_formatter.h"

namespace Tarnwell::qutxml {

class Encoder {
public:
    explicit Encoder(const EncoderOptions& options = {}) : d_options(options), d_formatter(&d_document, d_options) {}
    Encoder(const Encoder&) = delete;
    Encoder& operator=(const Encoder&) = delete;

    // Non-zero on failure: the reason is in loggedMessages(), and nothing has been written unless the stream buffer
    // took only a part.
    template <class T>
    [[nodiscard]] int encode(std::streambuf* output, const T& value) {
        return encode(output, qenat::typeOf<T>, &value);
    }
    [[nodiscard]] int encode(std::streambuf* output, const qenat::Type& type, const void* value);

    // One line for each element around a failure, from the inside out.
    const std::string& loggedMessages() const { return d_log; }

private:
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
    int encodeSimple(const qenat::Type& type, const void* value, std::string_view name, int formattingMode,
                     std::string_view error);
    void encodeNil(std::string_view name);

    [[gnu::cold]] int logError(std::string_view message, std::string_view name, int formattingMode, int index = -1);

    EncoderOptions d_options;
    std::string d_document;
    Formatter d_formatter;
    std::string d_attributeValue;
    std::string d_log;
};

}  // namespace Tarnwell::qutxml
