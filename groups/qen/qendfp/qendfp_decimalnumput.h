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

template <class Character, int WIDTH>
std::basic_ostream<Character>& operator<<(std::basic_ostream<Character>& stream, Decimal<WIDTH> value) {
    using Facet = DecimalNumPut<Character>;
    static const Facet& standard = *new Facet(1);
    const typename std::basic_ostream<Character>::sentry sentry(stream);
    if (!sentry) return stream;
    auto failure = std::ios_base::goodbit;
    try {
        const std::locale locale = stream.getloc();
        const Facet& facet = std::has_facet<Facet>(locale) ? std::use_facet<Facet>(locale) : standard;
        if (facet.put(stream, stream, stream.fill(), value).failed()) {
            failure = std::ios_base::badbit | std::ios_base::failbit;
        }
    } catch (...) {
        failure = std::ios_base::badbit;
    }
    if (failure) stream.setstate(failure);
    return stream;
}

}  // namespace Tarnwell::qendfp
