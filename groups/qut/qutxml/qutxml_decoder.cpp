#include "qutxml_decoder.h"

#include <locale>
#include <sstream>

namespace Tarnwell::qutxml {

int Decoder::open(std::streambuf* input, std::string_view sourceName) {
    reset(sourceName);
    if (d_reader.open(input, sourceName) != 0) return reportError({"Unable to open reader for input stream."});
    return advanceToRoot();
}

int Decoder::open(std::string_view document, std::string_view sourceName) {
    reset(sourceName);
    if (d_reader.open(document, sourceName) != 0) return reportError({"Unable to open reader for input string."});
    return advanceToRoot();
}

void Decoder::reset(std::string_view sourceName) {
    d_sourceName = sourceName;
    d_remainingDepth = d_options.maxDepth;
    d_isStopped = false;
    d_numErrors = d_numWarnings = d_numUnknownElementsSkipped = 0;
    d_worstError = {};
    d_log.clear();
}

int Decoder::advanceToRoot() {
    do {
        if (advance() != 0) return reportError({"Fatal error while looking for root-level element."});
    } while (d_reader.nodeType() != MiniReader::e_ELEMENT);
    return 0;
}

int Decoder::advance() {
    const int result = d_reader.advanceToNextNode();
    if (d_reader.errorInfo().severity != ErrorInfo::e_NO_ERROR) record(d_reader.errorInfo());
    return result;
}

int Decoder::decode(std::streambuf* input, const qenat::Type& type, void* newValue) {
    if (open(input, DEFAULT_SOURCE_NAME) == 0) decodeRoot(type, newValue);
    return d_numErrors;
}

void Decoder::decodeRoot(const qenat::Type& type, void* value) {
    // The result says no more than the number of errors.
    (void)decodeValue(this, type, value, qenat::FormattingMode::e_DEFAULT, d_reader.nodeLocalName());
}

int Decoder::decodeElement(ElementContext* context) {
    if (d_reader.isEmptyElement() && d_reader.attributes().empty()) return 0;

    struct Nesting {
        explicit Nesting(int* remainingDepth) : d_remainingDepth(*remainingDepth) { --d_remainingDepth; }
        ~Nesting() { ++d_remainingDepth; }
        int& d_remainingDepth;
    } nesting(&d_remainingDepth);
    if (d_remainingDepth <= 0) return reportError({"Reached maximum depth allowed."});

    int result = 0;
    if (context->startElement() != 0) result = reportError({"Unable to start element."});
    for (const MiniReader::Attribute& attribute : d_reader.attributes()) {
        if (attribute.isNamespaceDeclaration()) continue;
        if (context->parseAttribute(attribute.localName(), attribute.value, this) != 0) {
            result = reportError({"Unable to parse attribute '", attribute.localName(), "'."});
        }
    }
    if (!d_reader.isEmptyElement() && decodeContents(context) != 0) result = -1;
    if (context->endElement(this) != 0) result = reportError({"Unable to end element."});
    return result;
}

int Decoder::decodeContents(ElementContext* context) {
    int result = 0;
    while (!d_isStopped) {
        if (advance() != 0) {
            d_isStopped = true;
            return reportError({"End of stream reached before element was done."});
        }
        switch (d_reader.nodeType()) {
            case MiniReader::e_TEXT:
            case MiniReader::e_CDATA:
            case MiniReader::e_WHITESPACE:
                if (context->addCharacters(d_reader.nodeValue(), this) != 0) {
                    result = reportError({"Unable to add \"", d_reader.nodeValue(), "\"."});
                }
                break;
            case MiniReader::e_ELEMENT: {
                const std::string_view name = d_reader.nodeLocalName();
                if (context->parseSubElement(name, this) != 0) {
                    d_isStopped = true;
                    result = reportError({"Unable to decode sub-element '", name, "'."});
                }
                break;
            }
            case MiniReader::e_END_ELEMENT:
                return result;
            default:
                break;
        }
    }
    return result;
}

int Decoder::skipUnknownElement() {
    struct UnknownElementContext : ElementContext {
        int addCharacters(std::string_view, Decoder*) override { return 0; }
        int parseSubElement(std::string_view, Decoder* decoder) override { return decoder->decodeElement(this); }
    } context;
    ++d_numUnknownElementsSkipped;
    return decodeElement(&context);
}

int Decoder::reportError(std::initializer_list<std::string_view> message) {
    report(ErrorInfo::e_ERROR, message);
    return -1;
}

void Decoder::reportWarning(std::initializer_list<std::string_view> message) { report(ErrorInfo::e_WARNING, message); }

void Decoder::report(ErrorInfo::Severity severity, std::initializer_list<std::string_view> message) {
    ErrorInfo error{severity, d_reader.lineNumber(), d_reader.columnNumber(), d_sourceName, {}};
    for (const std::string_view piece : message) error.message += piece;
    record(error);
}

void Decoder::record(const ErrorInfo& error) {
    constexpr size_t ENOUGH = 65'536;  // a short element can earn a long message
    ++(error.severity == ErrorInfo::e_WARNING ? d_numWarnings : d_numErrors);
    d_worstError.setIfMoreSevere(error);
    if (d_log.size() >= ENOUGH) return;
    std::ostringstream line;
    line.imbue(std::locale::classic());  // the host program's may group digits
    line << error << '\n';
    d_log += line.str();
}

}  // namespace Tarnwell::qutxml
