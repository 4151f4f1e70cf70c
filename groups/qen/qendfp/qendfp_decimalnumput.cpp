/*
 * Writes decimals to streams by way of DecimalUtil::format. The stream's flags and precision
 * become a DecimalFormatConfig, the number is formatted as narrow text, then widened for other
 * character types, padded to the stream's width and copied to the output iterator. The do_put
 * overloads share putValue and differ just in the width of the decimal. print() uses the same path
 * through operator<<, between the start and end of a Printer.
 */
#include "qendfp_decimalnumput.h"

#include <string>

#include "qendfp_decimalutil.h"
#include "qorim_printer.h"

namespace Tarnwell::qendfp {
namespace {

DecimalFormatConfig configuration(const std::ios_base& stream) {
    const auto flags = stream.flags();
    DecimalFormatConfig config;
    // A streamsize may exceed an int, so large precisions are capped instead of wrapping.
    config.precision = static_cast<int>(std::min<std::streamsize>(stream.precision(), INT32_MAX));
    // If both flags are set, scientific wins. With neither, the number keeps its own digits and
    // the precision has no effect.
    config.style = flags & std::ios_base::scientific ? DecimalFormatConfig::e_SCIENTIFIC
                   : flags & std::ios_base::fixed    ? DecimalFormatConfig::e_FIXED
                                                     : DecimalFormatConfig::e_AUTO;
    if (flags & std::ios_base::showpos) config.signDisplay = DecimalFormatConfig::e_PLUS_AND_MINUS;
    const bool isUpper = flags & std::ios_base::uppercase;
    config.infinityText = isUpper ? "INF" : "inf";
    config.nanText = isUpper ? "NAN" : "nan";
    config.signalingNanText = isUpper ? "SNAN" : "snan";
    config.exponentChar = isUpper ? 'E' : 'e';
    return config;
}

template <class Character, class OutputIterator, int WIDTH>
OutputIterator putValue(OutputIterator out, std::ios_base& stream, Character fill, Decimal<WIDTH> value) {
    const DecimalFormatConfig config = configuration(stream);
    // The first call has no room, so it writes nothing and returns the length. The second must get
    // the same value and configuration, or the length would not fit.
    std::string narrow(DecimalUtil::format(nullptr, 0, value, config), '\0');
    DecimalUtil::format(narrow.data(), static_cast<int>(narrow.size()), value, config);

    std::basic_string<Character> text(narrow.begin(), narrow.end());
    if constexpr (!std::is_same_v<Character, char>) {
        const auto& characters = std::use_facet<std::ctype<Character>>(stream.getloc());
        // Overwrites the plain copies made above with the locale's characters, one for one.
        characters.widen(narrow.data(), narrow.data() + narrow.size(), text.data());
    }
    // A negative width counts as none.
    const auto width = static_cast<size_t>(std::max<std::streamsize>(stream.width(), 0));
    if (width > text.size()) {
        const auto adjustment = stream.flags() & std::ios_base::adjustfield;
        const bool hasSign = narrow[0] == '-' || narrow[0] == '+';
        // Where the fill goes: behind the text, after the sign, or in front. "+1.01" at width 8
        // becomes "+***1.01" for internal; without a sign, internal pads in front.
        const size_t position = adjustment == std::ios_base::left                  ? text.size()
                                : adjustment == std::ios_base::internal && hasSign ? 1
                                                                                   : 0;
        text.insert(position, width - text.size(), fill);
    }
    // The returned iterator carries any write failure back to operator<<, which sets the stream's
    // state from it.
    return std::copy(text.begin(), text.end(), out);
}

}  // namespace

// The key under which a locale holds this facet.
template <class Character, class OutputIterator>
std::locale::id DecimalNumPut<Character, OutputIterator>::id;

template <class Character, class OutputIterator>
OutputIterator DecimalNumPut<Character, OutputIterator>::do_put(OutputIterator out, std::ios_base& stream,
                                                                Character fill, Decimal_Type32 value) const {
    return putValue(out, stream, fill, value);
}
template <class Character, class OutputIterator>
OutputIterator DecimalNumPut<Character, OutputIterator>::do_put(OutputIterator out, std::ios_base& stream,
                                                                Character fill, Decimal_Type64 value) const {
    return putValue(out, stream, fill, value);
}
template <class Character, class OutputIterator>
OutputIterator DecimalNumPut<Character, OutputIterator>::do_put(OutputIterator out, std::ios_base& stream,
                                                                Character fill, Decimal_Type128 value) const {
    return putValue(out, stream, fill, value);
}

// The header declares these two extern, so their code must come from here.
template class DecimalNumPut<char>;
template class DecimalNumPut<wchar_t>;

std::ostream& print(std::ostream& stream, Decimal_Type64 value, int level, int spacesPerLevel) {
    if (stream.bad()) return stream;
    // For level 1 and two spaces per level, 1.5 comes out as "  1.5" and a newline.
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start(true);
    stream << value;
    printer.end(true);
    return stream;
}

}  // namespace Tarnwell::qendfp
