// Writes the tags of an XML document, and in the pretty style the white space between them.
#pragma once

#include <string>
#include <string_view>

#include "qutxml_encoderoptions.h"

namespace Tarnwell::qutxml {

class Formatter {
public:
    Formatter(std::string* output, const EncoderOptions& options);

    void addHeader();
    void openElement(std::string_view name);
    void addAttribute(std::string_view name, std::string_view value);  // the value with its escapes
    std::string* beginValue();                                         // where the element's text is to be appended
    void closeElement(std::string_view name);

private:
    bool isOnOneLine() const { return d_wrapColumn < 0; }
    void write(std::string_view text);
    void startLine();
    void endLine();
    void finishTag();

    std::string* d_output;
    int d_indentLevel = 0;
    int d_spacesPerLevel = 0;
    int d_wrapColumn = -1;
    int d_column = 0;
    bool d_isTagOpen = false;
};

}  // namespace Tarnwell::qutxml
