/*
 * Feeds arbitrary bytes to the text readers and aborts where a property fails that has to hold for
 * any input. The bytes go into each scalar element type and back, through the ValueText parsers,
 * and last through a written form from which they must return unchanged.
 */
#include <cstdlib>

#include "qoxm_convert.h"
#include "qoxm_list.h"
#include "qoxut_valuetext.h"

using namespace Tarnwell;
using namespace Tarnwell::qoxm;
using qoxut::ValueText;

namespace {

// A failure changes nothing, and the text of what was read is read too.
void convertTo(Type type, const std::string& text) {
    // The element starts out unset, which is what the check after a refused text relies on.
    List list({type});
    const ElemRef value = list[0];
    std::string again;
    if (Convert::fromText(value.data(), type, text.c_str()) != 0) {
        if (!value.descriptor().isUnset(value.data())) std::abort();
    } else if (Convert::toText(&again, value.data(), type) || Convert::fromText(value.data(), type, again)) {
        std::abort();
    }
}

// The reader stays inside the text, and a failure changes nothing.
template <class Value, class... Arguments>
void read(std::string_view text, int (*parse)(std::string_view*, Value*, Arguments...), Arguments... arguments) {
    std::string_view rest = text;
    Value value{};
    // The rest has to end where the text ends and be no longer, so its start can only have moved
    // forward within the text.
    if ((parse(&rest, &value, arguments...) && value != Value{}) || rest.end() != text.end() ||
        rest.size() > text.size())
        std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    for (int type = QOXM_CHAR; type <= QOXM_DECIMAL64_ARRAY; ++type) {
        if (ElemType::isScalarType(type)) convertTo(Type(type), std::string(text));
    }
    read(text, ValueText::parseShort, 36);
    read(text, ValueText::parseInt, 16);
    read(text, ValueText::parseInt64, 10);
    read(text, ValueText::parseFloat);
    read(text, ValueText::parseDouble);
    read(text, ValueText::parseDelimitedString, '"', '"');
    read(text, ValueText::parseUnquotedString);
    read(text, ValueText::parseUnquotedToken);
    read(text, ValueText::parseDateTz);
    read(text, ValueText::parseTimeTz);
    read(text, ValueText::parseDatetimeTz);

    // Any bytes come back from their written form.
    std::string written, back;
    ValueText::appendString(&written, text);
    std::string_view rest = written;
    // The written form may come without quotes, and the parser then gets NUL as both delimiters.
    const char quote = rest.starts_with('"') ? '"' : '\0';
    if (ValueText::parseDelimitedString(&rest, &back, quote, quote) || back != text) std::abort();
    return 0;
}
