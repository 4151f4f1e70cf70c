#include "qutxml_formatter.h"

namespace Tarnwell::qutxml {

Formatter::Formatter(std::string* output, const EncoderOptions& options) : d_output(output) {
    if (options.encodingStyle != EncodingStyle::PRETTY || options.wrapColumn < 0) return;
    d_indentLevel = options.initialIndentLevel;
    d_spacesPerLevel = options.spacesPerLevel;
    d_wrapColumn = options.wrapColumn;
}

void Formatter::write(std::string_view text) {
    *d_output += text;
    d_column += static_cast<int>(text.size());
}

void Formatter::startLine() {
    if (isOnOneLine()) return;
    if (d_column > 0) *d_output += '\n';
    d_column = d_indentLevel * d_spacesPerLevel;
    d_output->append(d_column, ' ');
}

void Formatter::endLine() {
    if (isOnOneLine()) return;
    *d_output += '\n';
    d_column = 0;
}

void Formatter::finishTag() {
    if (d_isTagOpen) write(">");
    d_isTagOpen = false;
}

void Formatter::addHeader() {
    write(R"(<?xml version="1.0" encoding="UTF-8" ?>)");
    endLine();
}

void Formatter::openElement(std::string_view name) {
    finishTag();
    startLine();
    write("<");
    write(name);
    ++d_indentLevel;
    d_isTagOpen = true;
}

void Formatter::addAttribute(std::string_view name, std::string_view value) {
    constexpr int PUNCTUATION = 6;  // a blank, "=", quotes, and the end of the tag
    const int column = d_column + static_cast<int>(name.size() + value.size()) + PUNCTUATION;
    if (d_wrapColumn > 0 && column >= d_wrapColumn) {
        startLine();
    } else {
        write(" ");
    }
    write(name);
    write("=\"");
    write(value);
    write("\"");
}

std::string* Formatter::beginValue() {
    finishTag();
    d_column = d_wrapColumn + 1;  // the end tag stays on the line
    return d_output;
}

void Formatter::closeElement(std::string_view name) {
    --d_indentLevel;
    if (d_isTagOpen) {
        d_isTagOpen = false;
        write("/>");
    } else {
        if (d_wrapColumn > 0 && d_column == 0) startLine();
        write("</");
        write(name);
        write(">");
    }
    endLine();
}

}  // namespace Tarnwell::qutxml
