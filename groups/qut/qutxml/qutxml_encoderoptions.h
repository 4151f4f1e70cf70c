// How a value is written as XML.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "qenat_type.h"

namespace Tarnwell::qutxml {

enum class EncodingStyle { COMPACT, PRETTY };
constexpr std::array<std::string_view, 2> enumerators(EncodingStyle) { return {"COMPACT", "PRETTY"}; }

// Its name in any letter case, also behind "QIRXML_"; else -1.
[[nodiscard]] int fromString(EncodingStyle* style, std::string_view name);

struct EncoderOptions {
    std::string objectNamespace{};  // the default namespace
    std::string schemaLocation{};   // of the schema for that namespace
    std::string tag{};              // of the root element; else the type's name
    int formattingMode = 0;         // what the log tells as that of the root element
    bool outputXMLHeader = true;
    bool outputXSIAlias = true;  // declares the prefix of "xsi:nil"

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

    CAPITALIZED_ATTRIBUTES(EncoderOptions) = {
        ATTRIBUTE(objectNamespace, "ObjectNamespace"),
        ATTRIBUTE(schemaLocation, "SchemaLocation"),
        ATTRIBUTE(tag, "Tag"),
        ATTRIBUTE(formattingMode, "FormattingMode"),
        ATTRIBUTE(initialIndentLevel, "InitialIndentLevel"),
        ATTRIBUTE(spacesPerLevel, "SpacesPerLevel"),
        ATTRIBUTE(wrapColumn, "WrapColumn"),
        ATTRIBUTE(maxDecimalTotalDigits, "MaxDecimalTotalDigits"),
        ATTRIBUTE(maxDecimalFractionDigits, "MaxDecimalFractionDigits"),
        ATTRIBUTE(significantDoubleDigits, "SignificantDoubleDigits"),
        ATTRIBUTE(encodingStyle, "EncodingStyle"),
        ATTRIBUTE(allowControlCharacters, "AllowControlCharacters"),
        ATTRIBUTE(outputXMLHeader, "OutputXMLHeader"),
        ATTRIBUTE(outputXSIAlias, "OutputXSIAlias"),
        ATTRIBUTE(datetimeFractionalSecondPrecision, "DatetimeFractionalSecondPrecision"),
        ATTRIBUTE(useZAbbreviationForUtc, "UseZAbbreviationForUtc")};
};

}  // namespace Tarnwell::qutxml
