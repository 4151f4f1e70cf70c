// How a value is written as XML.
#pragma once

#include <optional>
#include <string>

namespace Tarnwell::qutxml {

enum class EncodingStyle { COMPACT, PRETTY };

struct EncoderOptions {
    std::string objectNamespace{};  // the default namespace
    std::string schemaLocation{};   // of the schema for that namespace
    std::string tag{};              // of the root element; else the type's name
    bool outputXmlHeader = true;
    bool outputXsiAlias = true;  // declares the prefix of "xsi:nil"

    EncodingStyle encodingStyle = EncodingStyle::COMPACT;
    int initialIndentLevel = 0;  // this and the next two are for the pretty style
    int spacesPerLevel = 4;
    int wrapColumn = 80;  // attributes that would reach it start a line; below 0 everything stands on one line

    std::optional<int> maxDecimalTotalDigits{};     // of a double in decimal form
    std::optional<int> maxDecimalFractionDigits{};  // of a double in decimal form
    std::optional<int> significantDoubleDigits{};
    int datetimeFractionalSecondPrecision = 6;
    bool useZAbbreviationForUtc = false;
    bool allowControlCharacters = false;  // else text with others than tabs and line ends is an error
};

}  // namespace Tarnwell::qutxml
