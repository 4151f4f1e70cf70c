// Decimal numbers from standard input streams. A locale may bring a DecimalNumGet of its own; others use the library's.
#pragma once

#include <istream>
#include <iterator>
#include <locale>

#include "qendfp_decimalnumput.h"

namespace Tarnwell::qendfp {

template <class Character, class InputIterator = std::istreambuf_iterator<Character>>
class DecimalNumGet : public std::locale::facet {
public:
    static std::locale::id id;

    explicit DecimalNumGet(size_t references = 0) : facet(references != 0) {}

    template <int WIDTH>
    InputIterator get(InputIterator in, InputIterator end, std::ios_base& stream, std::ios_base::iostate& error,
                      Decimal<WIDTH>& value) const {
        return do_get(in, end, stream, error, value);
    }

protected:
    // Sets failbit, and leaves the value, for text that is no number. A number out of range is no failure of the
    // stream: errno is ERANGE then.
    virtual InputIterator do_get(InputIterator in, InputIterator end, std::ios_base&, std::ios_base::iostate& error,
                                 Decimal_Type32&) const;
    virtual InputIterator do_get(InputIterator in, InputIterator end, std::ios_base&, std::ios_base::iostate& error,
                                 Decimal_Type64&) const;
    virtual InputIterator do_get(InputIterator in, InputIterator end, std::ios_base&, std::ios_base::iostate& error,
                                 Decimal_Type128&) const;
};

extern template class DecimalNumGet<char>;
extern template class DecimalNumGet<wchar_t>;

template <class Character, int WIDTH>
std::basic_istream<Character>& operator>>(std::basic_istream<Character>& stream, Decimal<WIDTH>& value) {
    const typename std::basic_istream<Character>::sentry sentry(stream);
    if (!sentry) return stream;
    auto error = std::ios_base::goodbit;
    decimalFacet<DecimalNumGet<Character>>(stream).get(stream, {}, stream, error, value);
    if (error) stream.setstate(error);
    return stream;
}

}  // namespace Tarnwell::qendfp
