/*
 * Appends XML to a caller's string while it counts the column in bytes, and decides from that
 * count where lines break. A start tag is left open so that attributes can follow; the next
 * element, data, comment or value writes its ">", and closing the element at once makes it "/>".
 * The stack of modes gives both the depth of indentation and the way the innermost element wraps
 * its data. Calls have to nest, with attributes directly behind their openElement().
 */
#include "qutxml_formatter.h"

#include <algorithm>
#include <cstdlib>

namespace Tarnwell::qutxml {

Formatter::Formatter(std::string* output, int indentLevel, int spacesPerLevel, int wrapColumn)
    : d_output(output),
      d_indentLevel(std::max(indentLevel, 0)),
      d_spacesPerLevel(std::abs(spacesPerLevel)),
      d_wrapColumn(wrapColumn) {}

// The new object has no open elements, column 0 and no open tag. The text in the output stays, so
// clearing it is up to the caller.
void Formatter::reset() { *this = Formatter(d_output, d_indentLevel, d_spacesPerLevel, d_wrapColumn); }

void Formatter::write(std::string_view text) {
    *d_output += text;
    d_column += std::ssize(text);
}

void Formatter::startLine() {
    if (isOnOneLine()) return;
    if (d_column > 0) *d_output += '\n';
    d_column = (int64_t{d_indentLevel} + std::ssize(d_modes)) * d_spacesPerLevel;
    d_output->append(static_cast<size_t>(d_column), ' ');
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

void Formatter::addHeader(std::string_view encoding) {
    write("<?xml version=\"1.0\" encoding=\"");
    write(encoding);
    write("\" ?>");
    endLine();
}

void Formatter::openElement(std::string_view name, WhitespaceMode mode) {
    finishTag();
    startLine();
    write("<");
    write(name);
    // Pushed after startLine(), so the tag is indented by its parents only, but its attributes and
    // data by one level more.
    if (!isOnOneLine()) d_modes.push_back(mode);
    d_isTagOpen = d_isFirstData = d_isAtLineStart = true;
}

void Formatter::addAttribute(std::string_view name, std::string_view value) {
    constexpr int PUNCTUATION = 6;  // a blank, "=", quotes, and the end of the tag
    const int64_t column = d_column + std::ssize(name) + std::ssize(value) + PUNCTUATION;
    // With wrap column 80, an attribute at column 70 whose name and value have 2 bytes each
    // reaches 70 + 4 + 6 = 80 and starts a line.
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
    d_column = int64_t{d_wrapColumn} + 1;  // the end tag stays on the line
    return d_output;
}

void Formatter::closeElement(std::string_view name) {
    const bool hasOwnLines = mode() == e_NEW_LINE_INDENTED;
    // Popped before a line is started, so that the end tag is indented like its start tag. On one
    // line nothing was pushed.
    if (!d_modes.empty()) d_modes.pop_back();
    if (d_isTagOpen) {
        d_isTagOpen = false;
        write("/>");
    } else {
        if (d_wrapColumn > 0 && (d_column == 0 || hasOwnLines)) startLine();
        write("</");
        write(name);
        write(">");
    }
    endLine();
    d_isFirstData = false;
    d_isAtLineStart = !isOnOneLine();
}

void Formatter::addData(std::string_view text, bool addBlank) {
    finishTag();
    const bool needsLine = d_isFirstData && mode() == e_NEW_LINE_INDENTED;
    if (needsLine && d_column > 0) endLine();
    if (text.empty()) return;

    if (!addBlank) {
        if (needsLine) startLine();
    } else if (mode() == e_KEEP_ON_LINE || (d_column > 0 && d_column + std::ssize(text) < d_wrapColumn)) {
        if (!d_isAtLineStart) write(" ");
    } else if (mode() == e_WRAP && d_column > 0) {
        endLine();
    } else {
        startLine();
        // This data is indented, so the end tag must get its own line too. The stack can't be
        // empty here, since that counts as e_KEEP_ON_LINE.
        d_modes.back() = e_NEW_LINE_INDENTED;
    }
    write(text);
    d_isFirstData = d_isAtLineStart = false;
}

void Formatter::addComment(std::string_view comment, bool forceNewLine, bool omitEnclosingBlanks) {
    finishTag();
    const bool hasOwnLine = !isOnOneLine() && (forceNewLine || d_column == 0);
    if (hasOwnLine) {
        startLine();
    } else {
        write(" ");
    }
    write(omitEnclosingBlanks ? "<!--" : "<!-- ");
    write(comment);
    write(omitEnclosingBlanks ? "-->" : " -->");
    if (hasOwnLine) endLine();
}

int Formatter::addValidComment(std::string_view comment, bool forceNewLine, bool omitEnclosingBlanks) {
    // XML allows no "--" within a comment, and a final "-" would join the closing "-->" unless a
    // blank stands between.
    if (comment.find("--") != comment.npos || (omitEnclosingBlanks && comment.ends_with('-'))) return 1;
    addComment(comment, forceNewLine, omitEnclosingBlanks);
    return 0;
}

}  // namespace Tarnwell::qutxml
