// Reads a described value from an XML document.
//
//     Decoder decoder;
//     if (decoder.decode(&streamBuf, &response) != 0) ZRK_LOG(ERROR) << decoder.loggedMessages();
//
// Elements and attributes are known by their local names; the name of the root element doesn't matter.
#pragma once

#include <initializer_list>
#include <iosfwd>
#include <string>
#include <string_view>

#include "qenat_type.h"
#include "qutxml_elementcontext.h"
#include "qutxml_minireader.h"

namespace Tarnwell::qutxml {

struct DecoderOptions {
    int maxDepth = 32;                // elements nest less deep than this
    int formattingMode = 0;           // of the root element: sequences and choices have only one form
    bool skipUnknownElements = true;  // else an unknown element is an error; unknown attributes never are

    static const qenat::Member* lookupAttributeInfo(std::string_view name);  // in any letter case; else null

    CAPITALIZED_ATTRIBUTES(DecoderOptions) = {ATTRIBUTE(maxDepth, "MaxDepth"),
                                              ATTRIBUTE(formattingMode, "FormattingMode"),
                                              ATTRIBUTE(skipUnknownElements, "SkipUnknownElements")};
};

class Decoder {
public:
    static constexpr std::string_view DEFAULT_SOURCE_NAME = "STREAM.xml";

    // At its end decode() copies the log to the stream for its worst problem.
    explicit Decoder(const DecoderOptions& options = {}, std::ostream* errorStream = nullptr,
                     std::ostream* warningStream = nullptr)
        : d_options(options), d_errorStream(errorStream), d_warningStream(warningStream) {}

    // The number of errors: 0 is success. The value is reset once a root element has been found, and not to be used
    // after errors.
    template <class T>
    [[nodiscard]] int decode(std::streambuf* input, T* value, std::string_view sourceName = DEFAULT_SOURCE_NAME) {
        return decodeRoot(openStream(input, sourceName), value);
    }
    template <class T>
    [[nodiscard]] int decode(std::string_view document, T* value, std::string_view sourceName = DEFAULT_SOURCE_NAME) {
        return decodeRoot(openBuffer(document, sourceName), value);
    }
    [[nodiscard]] int decode(std::streambuf* input, const qenat::Type& type, void* newValue);

    // The warnings and errors, a line each (of very many only the first), and the first of the most severe ones.
    const std::string& loggedMessages() const { return d_log; }
    const ErrorInfo& worstError() const { return d_worstError; }
    ErrorInfo::Severity worstSeverity() const { return d_isStopped ? ErrorInfo::e_FATAL_ERROR : d_worstError.severity; }

    int numErrors() const { return d_numErrors; }
    int numWarnings() const { return d_numWarnings; }
    int numUnknownElementsSkipped() const { return d_numUnknownElementsSkipped; }

    // For a context of the caller's own. With 0 the reader stands at the root element; else -1.
    [[nodiscard]] int openFile(const std::string& fileName);
    [[nodiscard]] int openStream(std::streambuf* input, std::string_view sourceName = DEFAULT_SOURCE_NAME);
    [[nodiscard]] int openBuffer(std::string_view document, std::string_view sourceName = DEFAULT_SOURCE_NAME);
    void close() { d_reader.close(); }

    // For contexts.
    const DecoderOptions& options() const { return d_options; }

    // Gives the element at which the reader stands to the context: its attributes, then its contents up to its end.
    [[nodiscard]] int decodeElement(Decoder_ElementContext* context);
    [[nodiscard]] int skipUnknownElement();  // counted, and passed over with all that is in it

    // A problem at the reader's position, its text in pieces. A fatal one ends all elements. The second returns -1.
    [[gnu::cold]] void reportMessage(ErrorInfo::Severity severity, std::initializer_list<std::string_view> message);
    [[gnu::cold]] int reportError(std::initializer_list<std::string_view> message);

private:
    void resetState(std::string_view sourceName);
    int advanceToRoot();
    int advance();  // 0 where there is a next node

    template <class T>
    int decodeRoot(int openResult, T* value);
    void decodeRoot(const qenat::Type& type, void* value);
    int decodeContents(Decoder_ElementContext* context);
    int stop(std::initializer_list<std::string_view> message);
    void recordError(const ErrorInfo& error);

    DecoderOptions d_options;
    std::ostream* d_errorStream;
    std::ostream* d_warningStream;
    MiniReader d_reader;
    std::string d_sourceName;
    int d_remainingDepth{};
    bool d_isStopped{};  // by something after which the rest makes no sense
    int d_numErrors{};
    int d_numWarnings{};
    int d_numUnknownElementsSkipped{};
    ErrorInfo d_worstError;
    std::string d_log;
};

template <class T>
int Decoder::decodeRoot(int openResult, T* value) {
    if (openResult == 0) {
        *value = T();
        decodeRoot(qenat::typeOf<T>, value);
    }
    return d_numErrors;
}

}  // namespace Tarnwell::qutxml
