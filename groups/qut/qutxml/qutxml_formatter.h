// Writes the tags of an XML document, and the white space between them. Texts come with their escapes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Tarnwell::qutxml {

class Formatter {
public:
    // What becomes of an element's data at the wrap column.
    enum WhitespaceMode {
        e_KEEP_ON_LINE,
        e_WRAP,              // a new line
        e_WRAP_INDENTED,     // a new, indented line
        e_NEW_LINE_INDENTED  // the same, and the data has lines of its own from the start
    };

    // Appends to the output. With a negative wrap column everything stands on one line; with 0 no attribute wraps.
    explicit Formatter(std::string* output, int indentLevel = 0, int spacesPerLevel = 0, int wrapColumn = -1);

    void addHeader(std::string_view encoding = "UTF-8");
    void openElement(std::string_view name, WhitespaceMode mode = e_KEEP_ON_LINE);
    void addAttribute(std::string_view name, std::string_view value);
    void closeElement(std::string_view name);

    // An element's text: appended to the result as a whole, or piece by piece, with or without blanks in between.
    std::string* beginValue();
    void addData(std::string_view text, bool addBlank);

    // The second gives 1, and writes nothing, where the comment would end early.
    void addComment(std::string_view comment, bool forceNewLine, bool omitEnclosingBlanks = false);
    [[nodiscard]] int addValidComment(std::string_view comment, bool forceNewLine, bool omitEnclosingBlanks = false);

    void reset();  // for the next document, also where this one wasn't finished

private:
    bool isOnOneLine() const { return d_wrapColumn < 0; }
    WhitespaceMode mode() const { return d_modes.empty() ? e_KEEP_ON_LINE : d_modes.back(); }
    void write(std::string_view text);
    void startLine();
    void endLine();
    void finishTag();

    std::string* d_output;
    int d_indentLevel;  // outside the root element
    int d_spacesPerLevel;
    int d_wrapColumn;

    std::vector<WhitespaceMode> d_modes;  // of the open elements, unless everything stands on one line
    int64_t d_column = 0;
    bool d_isTagOpen = false;
    bool d_isFirstData = true;
    bool d_isAtLineStart = true;  // no data stands before: the next needs no blank
};

}  // namespace Tarnwell::qutxml
