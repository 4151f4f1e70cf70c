// Decimal numbers on standard output streams, under the stream's flags, precision, width and fill. A locale may bring a
// DecimalNumPut of its own; others use the library's.
#pragma once

#include <iterator>
#include <locale>
#include <ostream>

#include "qendfp_decimal.h"

namespace Tarnwell::qendfp {

template <class Character, class OutputIterator = std::ostreambuf_iterator<Character>>
class DecimalNumPut : public std::locale::facet {
public:
    static std::locale::id id;

    explicit DecimalNumPut(size_t references = 0) : facet(references != 0) {}

    template <int WIDTH>
    OutputIterator put(OutputIterator out, std::ios_base& stream, Character fill, Decimal<WIDTH> value) const {
        return do_put(out, stream, fill, value);
    }

protected:
    // The stream's width stays set, unlike after other output.
    virtual OutputIterator do_put(OutputIterator, std::ios_base&, Character fill, Decimal_Type32) const;
    virtual OutputIterator do_put(OutputIterator, std::ios_base&, Character fill, Decimal_Type64) const;
    virtual OutputIterator do_put(OutputIterator, std::ios_base&, Character fill, Decimal_Type128) const;
};

extern template class DecimalNumPut<char>;
extern template class DecimalNumPut<wchar_t>;

// The facet of the stream's locale, or the library's.
template <class Facet>
const Facet& decimalFacet(const std::ios_base& stream) {
    static const Facet& standard = *new Facet(1);
    const std::locale locale = stream.getloc();
    return std::has_facet<Facet>(locale) ? std::use_facet<Facet>(locale) : standard;
}

template <class Character, int WIDTH>
std::basic_ostream<Character>& operator<<(std::basic_ostream<Character>& stream, Decimal<WIDTH> value) {
    const typename std::basic_ostream<Character>::sentry sentry(stream);
    if (!sentry) return stream;
    auto failure = std::ios_base::goodbit;
    try {
        const auto& facet = decimalFacet<DecimalNumPut<Character>>(stream);
        if (facet.put(stream, stream, stream.fill(), value).failed()) {
            failure = std::ios_base::badbit | std::ios_base::failbit;
        }
    } catch (...) {
        failure = std::ios_base::badbit;
    }
    if (failure) stream.setstate(failure);
    return stream;
}

// On a line of its own, or in a line for negative spaces per level.
std::ostream& print(std::ostream& stream, Decimal_Type64 value, int level, int spacesPerLevel);

}  // namespace Tarnwell::qendfp
