// What the parts of an element mean for the value that it becomes. The decoder goes through the element and tells the
// context of each part in turn; functions that return an int give 0, or -1 for a failure, which the decoder logs too.
#pragma once

#include <string_view>

#include "qenat_type.h"

namespace Tarnwell::qutxml {

class Decoder;

class Decoder_ElementContext {
public:
    virtual ~Decoder_ElementContext() = default;

    virtual int startElement(Decoder*) { return 0; }
    virtual int endElement(Decoder*) { return 0; }
    virtual int parseAttribute(std::string_view /*name*/, std::string_view /*value*/, Decoder*) { return 0; }

    // A piece of the text: comments and the like cut it.
    virtual int addCharacters(std::string_view text, Decoder* decoder) = 0;

    // The reader stands at the child, which is to be read up to its end.
    virtual int parseSubElement(std::string_view name, Decoder* decoder) = 0;

    // Reads the element at which the decoder's reader stands, with this context.
    [[nodiscard]] int decodeWith(Decoder* decoder);
};

// Decodes the element of that name, at which the reader stands, into a member or its like.
[[nodiscard]] int decodeValue(Decoder* decoder, const qenat::Type& type, void* value, int formattingMode,
                              std::string_view name);

}  // namespace Tarnwell::qutxml
