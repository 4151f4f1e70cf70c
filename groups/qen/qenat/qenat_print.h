// The printed form of described values, for logs and dumps; nothing reads it back.
//
//     ZRK_LOG(DEBUG) << "Sending " << qenat::printed(request);   // on one line
//     qenat::print(stream, request, 0, 4);                       // a dump: a line for each member
#pragma once

#include <iosfwd>

#include "qenat_type.h"

namespace Tarnwell::qenat {

// Level and spaces per level are those of qorim::Printer.
std::ostream& print(std::ostream& stream, const Type& type, const void* value, int level, int spacesPerLevel);

template <class T>
std::ostream& print(std::ostream& stream, const T& value, int level, int spacesPerLevel) {
    return print(stream, typeOf<T>, &value, level, spacesPerLevel);
}

// A view of a value that streams take in its one-line form.
struct Printed {
    const Type& type;
    const void* value;

    friend std::ostream& operator<<(std::ostream& stream, const Printed& printed) {
        return print(stream, printed.type, printed.value, 0, -1);
    }
};

template <class T>
Printed printed(const T& value) {
    return {typeOf<T>, &value};
}

}  // namespace Tarnwell::qenat
