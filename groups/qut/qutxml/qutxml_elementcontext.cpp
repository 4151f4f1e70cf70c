/*
 * Turns the description of a type into the context that reads its value from an element.
 * decodeValue() lets a ValueDecoder go down through nullable, customized and array types to one
 * that holds text or members, and build a context for it on the stack. The decoder then feeds that
 * context with attributes, text and sub-elements; sequences and choices look up each name and call
 * decodeValue() for the member, so the recursion follows the document. Results are mostly written
 * straight into the target, which is why a value is left partly filled after an error.
 */
#include "qutxml_elementcontext.h"

#include <string>
#include <vector>

#include "qenb_stringutil.h"
#include "qutxml_contentparser.h"
#include "qutxml_decoder.h"
#include "qutxml_typesparserutil.h"
#include "qutxml_typeutil.h"

namespace Tarnwell::qutxml {

using qenat::FormattingMode;
using qenat::Kind;
using qenb::StringUtil;

namespace {

// Each piece of the text is a whole value; the last one stays.
class Decoder_SimpleContext : public Decoder_ElementContext {
public:
    Decoder_SimpleContext(const qenat::Type& type, void* value, int formattingMode)
        : d_type(type), d_value(value), d_formattingMode(formattingMode) {}

    int addCharacters(std::string_view text, Decoder* decoder) override {
        // White space around a number is dropped, but not within: " 42 " is read as 42, while "4
        // 2" is an error.
        const std::string_view trimmed = StringUtil::trim(text);
        if (TypesParserUtil::parse(d_type, d_value, trimmed, d_formattingMode) == 0) return 0;
        return decoder->reportError({"Unable to parse \"", trimmed, "\" when parsing list or binary type\".\n"});
    }

    int parseSubElement(std::string_view name, Decoder* decoder) override {
        // The sub-element isn't read here. The error has to reach the decoder, which then stops,
        // as the reader still stands at that element's start.
        return decoder->reportError({"Attempted to create sub context for \"", name, "\" inside simple type\"."});
    }

private:
    const qenat::Type& d_type;
    void* d_value;
    int d_formattingMode;
};

// A string or byte vector that takes the text as it is.
template <class Bytes>
class Decoder_UTF8Context : public Decoder_ElementContext {
public:
    explicit Decoder_UTF8Context(Bytes* target) : d_target(target) {}

    int startElement(Decoder*) override {
        // If the element of the same string comes twice, the later text replaces the earlier one
        // instead of being added to it.
        d_target->clear();
        return 0;
    }
    int addCharacters(std::string_view text, Decoder*) override {
        // Appends, because comments and CDATA sections cut one text into several calls.
        d_target->insert(d_target->end(), text.begin(), text.end());
        return 0;
    }
    int parseSubElement(std::string_view name, Decoder* decoder) override {
        return decoder->reportError({"Attempted to create sub context for \"", name, "\" inside UTF8 type."});
    }

private:
    Bytes* d_target;
};

// Passes an element's start, text and end on to a push parser. It suits values whose text can be
// cut at any point, since the parser itself keeps an unfinished digit or word until the next
// piece.
template <class Parser>
class Decoder_PushParserContext : public Decoder_ElementContext {
public:
    explicit Decoder_PushParserContext(Parser parser) : d_parser(std::move(parser)) {}

    int startElement(Decoder*) override {
        d_parser.beginParse();
        return 0;
    }
    int addCharacters(std::string_view text, Decoder* decoder) override {
        if (d_parser.pushCharacters(text) == 0) return 0;
        return decoder->reportError({"Unable to push \"", text, "\" when parsing list or binary type\"."});
    }
    int endElement(Decoder* decoder) override {
        // This is where incomplete text shows, such as a single hexadecimal digit without its
        // partner.
        if (d_parser.endParse() == 0) return 0;
        return decoder->reportError({"Unable to end parsing list or binary type\"."});
    }
    int parseSubElement(std::string_view name, Decoder* decoder) override {
        return decoder->reportError({"Unexpected sub-element \"", name, "\" when parsing list or binary type\"."});
    }

private:
    Parser d_parser;
};

// Reads a sequence, whose attributes and sub-elements are both members found by name. Text is
// accepted only if the type has a member for simple content; otherwise white space between the
// elements passes and anything else is an error.
class Decoder_SequenceContext : public Decoder_ElementContext {
public:
    Decoder_SequenceContext(const qenat::Type& type, void* sequence) : d_type(type), d_sequence(sequence) {}

    int addCharacters(std::string_view text, Decoder* decoder) override {
        const std::string_view trimmed = StringUtil::trim(text);
        const qenat::Member* content = simpleContentOf(d_type);
        if (!content) {
            return trimmed.empty() ? 0 : decoder->reportError({"Unexpected characters: \"", trimmed, "\"."});
        }
        // A string keeps the white space around it, so " x " stays as it is; for other types it
        // would get in the way of parsing and is trimmed.
        const bool isText = content->type->kind == Kind::STRING;
        if (TypesParserUtil::parse(*content->type, content->get(d_sequence), isText ? text : trimmed,
                                   content->formattingMode) == 0) {
            return 0;
        }
        return decoder->reportError({"Unable to parse \"", trimmed, "\" within simple content\"."});
    }

    int parseAttribute(std::string_view name, std::string_view value, Decoder* decoder) override {
        const qenat::Member* member = lookupMember(d_type, name);
        // An unknown attribute is passed over without a message, whatever skipUnknownElements
        // says.
        if (!member) return 0;
        if (!(member->formattingMode & FormattingMode::e_ATTRIBUTE)) {
            // Reported through reportMessage() and not reportError(), so the attribute is still
            // parsed and the result stays 0.
            decoder->reportMessage(
                ErrorInfo::e_WARNING,
                {"Object '", name,
                 "' is being parsed as an attribute, but it does not have the 'IS_ATTRIBUTE' flag set."});
        }
        if (TypesParserUtil::parse(*member->type, member->get(d_sequence), value, member->formattingMode) == 0) {
            return 0;
        }
        return decoder->reportError({"Unable to parse \"", value, "\" (for '", name, "' attribute)\".\n"});
    }

    int parseSubElement(std::string_view name, Decoder* decoder) override {
        if (const qenat::Member* member = lookupMember(d_type, name)) {
            return decodeValue(decoder, *member->type, member->get(d_sequence), member->formattingMode, name);
        }
        // The bare -1 has no message here, because the element around it reports the name when
        // this call fails.
        return decoder->options().skipUnknownElements ? decoder->skipUnknownElement() : -1;
    }

private:
    const qenat::Type& d_type;
    void* d_sequence;
};

// The selection's element may come again: an array gains an item each time.
class Decoder_ChoiceContext : public Decoder_ElementContext {
public:
    Decoder_ChoiceContext(const qenat::Type& type, void* choice) : d_type(type), d_choice(choice) {}

    int addCharacters(std::string_view text, Decoder* decoder) override {
        const std::string_view trimmed = StringUtil::trim(text);
        if (trimmed.empty()) return 0;
        return decoder->reportError({"Invalid characters \"", trimmed, "\" when parsing choice."});
    }

    int parseSubElement(std::string_view name, Decoder* decoder) override {
        // The first sub-element decides the selection; after it, only elements of the same name
        // are let in.
        const bool isRepeated = d_isSelected && name == d_selectionName;
        if (d_isSelected && !isRepeated) {
            return decoder->reportError({"Only one selection is permitted inside choice."});
        }
        d_isSelected = true;
        d_selectionName = name;
        return decodeSelection(name, isRepeated, decoder);
    }

    // A selection that the choice holds already starts afresh, unless it is being repeated or collects items.
    int decodeSelection(std::string_view name, bool isRepeated, Decoder* decoder) {
        const qenat::Member* selection = lookupMember(d_type, name);
        if (!selection) {
            if (decoder->options().skipUnknownElements) return decoder->skipUnknownElement();
            return decoder->reportError({"Unable to make selection: \"", name, "\"."});
        }
        // The id of a selection is its index in members, so the pointer must lead into that very
        // array.
        const int id = static_cast<int>(selection - d_type.members.data());
        // For an untagged choice each element gets a new context, and isRepeated is false. Two
        // many elements with 1 and 2 still give both items, because an array that is already
        // selected is continued; a number selected before is made anew, and its old value is lost.
        const bool isContinued = d_type.state(d_choice) == id && (isRepeated || selection->type->kind == Kind::ARRAY);
        void* value = isContinued ? d_type.get(d_choice) : d_type.make(d_choice, id);
        return decodeValue(decoder, *selection->type, value, selection->formattingMode, name);
    }

    int endElement(Decoder* decoder) override {
        // Reached only for a choice with an element of its own: an untagged one goes straight to
        // decodeSelection() and has no end to check.
        return d_isSelected ? 0 : decoder->reportError({"No elements selected in choice."});
    }

private:
    const qenat::Type& d_type;
    void* d_choice;
    bool d_isSelected = false;
    std::string_view d_selectionName;
};

// A context around another one, which reads the value itself.
class WrappingContext : public Decoder_ElementContext {
public:
    explicit WrappingContext(WrappingContext* outer) : d_outer(outer) {}

    // The context for the element: this one, or the outermost of those around it.
    Decoder_ElementContext* wrap(Decoder_ElementContext* inner) {
        // The links are set from the inside out, while the decoder's calls run from the outside
        // in. For a nillable customized number, the customized context gets the simple one as its
        // inner, the nillable one gets the customized one, and the nillable one is returned for
        // the decoder to use.
        d_inner = inner;
        return d_outer ? d_outer->wrap(this) : this;
    }

    int startElement(Decoder* decoder) override { return d_inner->startElement(decoder); }
    int endElement(Decoder* decoder) override { return d_inner->endElement(decoder); }
    int addCharacters(std::string_view text, Decoder* decoder) override {
        return d_inner->addCharacters(text, decoder);
    }
    int parseAttribute(std::string_view name, std::string_view value, Decoder* decoder) override {
        return d_inner->parseAttribute(name, value, decoder);
    }
    int parseSubElement(std::string_view name, Decoder* decoder) override {
        return d_inner->parseSubElement(name, decoder);
    }

private:
    WrappingContext* d_outer;
    Decoder_ElementContext* d_inner{};
};

// Null until something other than nil="true" is found.
class Decoder_NillableContext : public WrappingContext {
public:
    using WrappingContext::WrappingContext;

    bool isNil() const { return d_isNil; }

    // Starting the inner context is put off until there is content, since it may clear or prepare
    // the value; startValue() makes up for it.
    int startElement(Decoder*) override { return 0; }
    // A nil element ends without telling the inner contexts, which were never started. So a
    // customized type isn't offered an empty base value.
    int endElement(Decoder* decoder) override { return d_isNil ? 0 : WrappingContext::endElement(decoder); }
    int addCharacters(std::string_view text, Decoder* decoder) override {
        startValue(decoder);
        return WrappingContext::addCharacters(text, decoder);
    }
    int parseAttribute(std::string_view name, std::string_view value, Decoder* decoder) override {
        // This one attribute is swallowed. Any other, nil="false" included, counts as content and
        // is handed on to the inner context.
        if (name == "nil" && value == "true") return 0;
        startValue(decoder);
        return WrappingContext::parseAttribute(name, value, decoder);
    }
    int parseSubElement(std::string_view name, Decoder* decoder) override {
        startValue(decoder);
        return WrappingContext::parseSubElement(name, decoder);
    }

private:
    void startValue(Decoder* decoder) {
        // Runs for the first piece of content only, and must come before that piece is passed on,
        // as a parser has to begin before it gets characters.
        if (d_isNil) WrappingContext::startElement(decoder);
        d_isNil = false;
    }

    bool d_isNil = true;
};

// At its end the element's value is offered to the customized type, which may refuse it.
class Decoder_CustomizedContext : public WrappingContext {
public:
    Decoder_CustomizedContext(const qenat::Type& type, void* value, const void* base, WrappingContext* outer)
        : WrappingContext(outer), d_type(type), d_value(value), d_base(base) {}

    int endElement(Decoder* decoder) override {
        // The inner end comes first, because a push parser may still have its last word to store
        // in the base. If that fails, assign() isn't called. A refusal by assign() has no message
        // here; the decoder reports that the element couldn't be ended.
        return WrappingContext::endElement(decoder) || d_type.assign(d_value, d_base) ? -1 : 0;
    }

private:
    const qenat::Type& d_type;
    void* d_value;
    const void* d_base;
};

// Picks and runs the context for one value. decode() calls itself with the item type for nullable,
// customized and array types, collecting wrappers on the way, until a type is reached that reads
// an element. The contexts live in the stack frames of these calls, so pointers to them hold until
// run() returns.
class ValueDecoder {
public:
    ValueDecoder(Decoder* decoder, int formattingMode, std::string_view name)
        : d_decoder(decoder), d_formattingMode(formattingMode), d_name(name) {}

    int decode(const qenat::Type& type, void* value, WrappingContext* wrapper = nullptr) {
        switch (type.kind) {
            case Kind::SEQUENCE: {
                Decoder_SequenceContext context(type, value);
                // An untagged value has no element of its own: the reader already stands at the
                // element of one of its members, so d_name is looked up inside the value without
                // starting another element.
                return isUntagged() ? context.parseSubElement(d_name, d_decoder) : run(&context, wrapper);
            }
            case Kind::CHOICE: {
                Decoder_ChoiceContext context(type, value);
                return isUntagged() ? context.decodeSelection(d_name, false, d_decoder) : run(&context, wrapper);
            }
            case Kind::NULLABLE:
                return decodeNullable(type, value, wrapper);
            case Kind::CUSTOMIZED:
                return visitSimpleValue(type.item->kind, type.get(value), [&]<class Base>(const Base&) {
                    // The text is read into this local base, and the value itself changes only if
                    // assign() accepts the base at the element's end.
                    Base base{};
                    Decoder_CustomizedContext customized(type, value, &base, wrapper);
                    return decode(*type.item, &base, &customized);
                });
            case Kind::ARRAY:
                // A list has all its items in one element and begins by clearing the array, so a
                // second such element replaces the first. Otherwise each element adds one item:
                // numbers elements with 1 and -2 give both.
                if (isList(type, d_formattingMode)) return runParser(ListParser(type, value), wrapper);
                return decode(*type.item, type.make(value, 0), wrapper);
            case Kind::BYTES:
                if (isList(type, d_formattingMode)) return runParser(ListParser(type, value), wrapper);
                // Without a form of its own, a byte vector is read as Base64 and a string, below,
                // as plain text.
                return decodeBytes(static_cast<std::vector<char>*>(value), FormattingMode::e_BASE64, wrapper);
            case Kind::STRING:
                return decodeBytes(static_cast<std::string*>(value), FormattingMode::e_TEXT, wrapper);
            default: {
                Decoder_SimpleContext context(type, value, d_formattingMode);
                return run(&context, wrapper);
            }
        }
    }

private:
    bool isUntagged() const { return d_formattingMode & FormattingMode::e_UNTAGGED; }

    int run(Decoder_ElementContext* context, WrappingContext* wrapper) {
        // The outermost wrapper gets the decoder's calls first; without a wrapper, the context
        // gets them directly.
        return (wrapper ? wrapper->wrap(context) : context)->decodeWith(d_decoder);
    }

    template <class Parser>
    int runParser(Parser parser, WrappingContext* wrapper) {
        Decoder_PushParserContext<Parser> context(std::move(parser));
        return run(&context, wrapper);
    }

    int decodeNullable(const qenat::Type& type, void* value, WrappingContext* wrapper) {
        // The value has to exist before reading, as the contexts write into it. One that is there
        // already is read into, not replaced.
        void* held = type.state(value) ? type.get(value) : type.make(value, 0);
        // Without the nillable flag the mere presence of the element makes the value non-null.
        if (!(d_formattingMode & FormattingMode::e_NILLABLE)) return decode(*type.item, held, wrapper);
        Decoder_NillableContext nillable(wrapper);
        const int error = decode(*type.item, held, &nillable);
        // Done last, so that nil also removes a value left by an earlier element of the same name.
        // After an error nothing is cleared.
        if (error == 0 && nillable.isNil()) type.clear(value);
        return error;
    }

    template <class Bytes>
    int decodeBytes(Bytes* bytes, int defaultForm, WrappingContext* wrapper) {
        // The mask leaves the form alone and drops the other flags, which would keep the cases
        // below from matching.
        const int form = d_formattingMode & FormattingMode::e_TYPE_MASK;
        switch (form == FormattingMode::e_DEFAULT ? defaultForm : form) {
            case FormattingMode::e_HEX:
                return runParser(HexParser(bytes), wrapper);
            case FormattingMode::e_BASE64:
                return runParser(Base64Parser(bytes), wrapper);
            case FormattingMode::e_TEXT: {
                Decoder_UTF8Context context(bytes);
                return run(&context, wrapper);
            }
            default: {  // an element for each byte
                // Adds a zero byte and parses the element's number into it, so byteNumbers
                // elements with -1 and 65 give two bytes. The pointer to back() holds because
                // nothing else adds to the container while the element is read.
                bytes->push_back('\0');
                Decoder_SimpleContext context(qenat::typeOf<char>, &bytes->back(), d_formattingMode);
                return run(&context, wrapper);
            }
        }
    }

    Decoder* d_decoder;
    int d_formattingMode;
    std::string_view d_name;
};

}  // namespace

int Decoder_ElementContext::decodeWith(Decoder* decoder) { return decoder->decodeElement(this); }

// The reader must stand at the value's element. The name matters only to untagged sequences and
// choices, which look it up among their own members.
int decodeValue(Decoder* decoder, const qenat::Type& type, void* value, int formattingMode, std::string_view name) {
    return ValueDecoder(decoder, formattingMode, name).decode(type, value);
}

}  // namespace Tarnwell::qutxml
