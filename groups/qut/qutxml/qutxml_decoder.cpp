/*
 * Pulls nodes from an XML reader and hands them to contexts that know what the value looks like.
 * Opening resets the state and moves to the root element; decodeElement() then gives a context its
 * attributes and contents, and the context calls back into the decoder for sub-elements, so the
 * calls nest as the document does. Failures travel up as non-zero results, while their messages
 * and counts gather in the decoder. Once d_isStopped is set, the loops of the elements around end
 * without reading on.
 */
#include "qutxml_decoder.h"

#include <ostream>

namespace Tarnwell::qutxml {

const qenat::Member* DecoderOptions::lookupAttributeInfo(std::string_view name) {
    return qenat::lookupMemberInAnyCase(qenat::typeOf<DecoderOptions>, name);
}

int Decoder::openFile(const std::string& fileName) {
    resetState(fileName);
    if (d_reader.openFile(fileName) != 0) return reportError({"Unable to open reader for input file."});
    return advanceToRoot();
}

int Decoder::openStream(std::streambuf* input, std::string_view sourceName) {
    resetState(sourceName);
    if (d_reader.open(input, sourceName) != 0) return reportError({"Unable to open reader for input stream."});
    return advanceToRoot();
}

int Decoder::openBuffer(std::string_view document, std::string_view sourceName) {
    resetState(sourceName);
    if (d_reader.open(document, sourceName) != 0) return reportError({"Unable to open reader for input string."});
    return advanceToRoot();
}

void Decoder::resetState(std::string_view sourceName) {
    // Has to run before the reader is opened, because a failure to open is already counted and
    // logged under the new source name.
    close();
    d_sourceName = sourceName;
    d_remainingDepth = d_options.maxDepth;
    d_isStopped = false;
    d_numErrors = d_numWarnings = d_numUnknownElementsSkipped = 0;
    d_worstError.clear();
    d_log.clear();
}

int Decoder::advanceToRoot() {
    do {
        if (advance() != 0) return stop({"Fatal error while looking for root-level element."});
    } while (d_reader.nodeType() != Reader::NODE_TYPE_ELEMENT);
    return 0;
}

int Decoder::advance() {
    const int result = d_reader.advanceToNextNode();
    // The reader may have a warning to tell although it found a node, so its errorInfo() is looked
    // at whatever the result.
    if (d_reader.errorInfo().severity != ErrorInfo::e_NO_ERROR) recordError(d_reader.errorInfo());
    return result;
}

int Decoder::decode(std::streambuf* input, const qenat::Type& type, void* newValue) {
    if (openStream(input) == 0) decodeRoot(type, newValue);
    return d_numErrors;
}

void Decoder::decodeRoot(const qenat::Type& type, void* value) {
    // The result says no more than the number of errors.
    (void)decodeValue(this, type, value, qenat::FormattingMode::e_DEFAULT, d_reader.nodeLocalName());
    // A log with errors goes to the error stream whole, its warnings included; without errors it
    // can hold nothing but warnings.
    std::ostream* stream = d_numErrors > 0 ? d_errorStream : d_warningStream;
    if (stream) *stream << d_log;
    close();
}

int Decoder::decodeElement(Decoder_ElementContext* context) {
    // The context isn't called here, not even for start and end: the value stays as it was
    // prepared, so an empty number element in a choice reads as 0.
    if (d_reader.isEmptyElement() && d_reader.attributes().empty()) return 0;

    struct Nesting {
        explicit Nesting(int* remainingDepth) : d_remainingDepth(*remainingDepth) { --d_remainingDepth; }
        ~Nesting() { ++d_remainingDepth; }
        int& d_remainingDepth;
    } nesting(&d_remainingDepth);
    // With a maxDepth of 32, the element at level 31 leaves 1 and is read, and the one at level 32
    // leaves 0 and fails. The guard gives the level back on every way out.
    if (d_remainingDepth <= 0) return reportError({"Reached maximum depth allowed."});

    int result = 0;
    // A failure is noted but doesn't return: attributes, contents and end are still handled, and
    // may add messages of their own.
    if (context->startElement(this) != 0) result = reportError({"Unable to start element."});
    for (const ElementAttribute& attribute : d_reader.attributes()) {
        if (attribute.flags() == ElementAttribute::e_IS_NAMESPACE_DECLARATION) continue;
        if (context->parseAttribute(attribute.localName(), attribute.value(), this) != 0) {
            result = reportError({"Unable to parse attribute '", attribute.localName(), "'."});
        }
    }
    if (!d_reader.isEmptyElement() && decodeContents(context) != 0) result = -1;
    if (context->endElement(this) != 0) result = reportError({"Unable to end element."});
    return result;
}

int Decoder::decodeContents(Decoder_ElementContext* context) {
    int result = 0;
    while (!d_isStopped) {
        if (advance() != 0) return stop({"End of stream reached before element was done."});
        switch (d_reader.nodeType()) {
            case Reader::NODE_TYPE_TEXT:
            case Reader::NODE_TYPE_CDATA:
            case Reader::NODE_TYPE_WHITESPACE:
                if (context->addCharacters(d_reader.nodeValue(), this) != 0) {
                    result = reportError({"Unable to add \"", d_reader.nodeValue(), "\"."});
                }
                break;
            case Reader::NODE_TYPE_ELEMENT: {
                const std::string_view name = d_reader.nodeLocalName();
                // A failed sub-element may not have been read to its end. Going on would take its
                // end tag for the one of this element, so the whole document is stopped; bad text,
                // above, leaves the reader in step and isn't fatal.
                if (context->parseSubElement(name, this) != 0)
                    return stop({"Unable to decode sub-element '", name, "'."});
                break;
            }
            case Reader::NODE_TYPE_END_ELEMENT:
                return result;
            default:
                break;
        }
    }
    return result;
}

int Decoder::skipUnknownElement() {
    struct Decoder_UnknownElementContext : Decoder_ElementContext {
        int addCharacters(std::string_view, Decoder*) override { return 0; }
        // Decodes nested elements with this same context, so that an unknown element counts once,
        // however much is in it.
        int parseSubElement(std::string_view, Decoder* decoder) override { return decodeWith(decoder); }
    } context;
    ++d_numUnknownElementsSkipped;
    return decodeElement(&context);
}

int Decoder::stop(std::initializer_list<std::string_view> message) {
    // The message is recorded as an e_ERROR, but from now on worstSeverity() answers
    // e_FATAL_ERROR.
    d_isStopped = true;
    return reportError(message);
}

int Decoder::reportError(std::initializer_list<std::string_view> message) {
    reportMessage(ErrorInfo::e_ERROR, message);
    return -1;
}

void Decoder::reportMessage(ErrorInfo::Severity severity, std::initializer_list<std::string_view> message) {
    ErrorInfo error{severity, d_reader.lineNumber(), d_reader.columnNumber(), d_sourceName, {}};
    for (const std::string_view piece : message) error.message += piece;
    recordError(error);
}

void Decoder::recordError(const ErrorInfo& error) {
    constexpr size_t ENOUGH = 65'536;  // a short element can earn a long message
    if (error.severity == ErrorInfo::e_NO_ERROR) return;
    if (error.severity == ErrorInfo::e_FATAL_ERROR) d_isStopped = true;
    ++(error.severity == ErrorInfo::e_WARNING ? d_numWarnings : d_numErrors);
    d_worstError.setIfMoreSevere(error);
    // The size is checked before appending, so the last message may reach beyond ENOUGH; the
    // counters go on after the log has stopped growing.
    if (d_log.size() < ENOUGH) d_log.append(error.toString()) += '\n';
}

}  // namespace Tarnwell::qutxml
