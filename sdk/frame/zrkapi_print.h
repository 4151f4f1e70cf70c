// What every printing export does: builds the whole text, and hands it to the application's writer in one call.
#pragma once

#include <locale>
#include <sstream>

#include "zrkapi_export.h"

namespace Tarnwell {

// print(std::ostream&) writes the text.
template <class Print>
int printTo(zrkapi_StreamWriter writer, void* stream, Print&& print) {
    if (int rc = nonNull({{reinterpret_cast<const void*>(writer), "Null writer"}})) return rc;
    return exported([&] {
        std::ostringstream buffer;
        buffer.imbue(std::locale::classic());
        buffer.exceptions(std::ios::badbit);  // else a lack of memory would only cut the text
        print(buffer);
        const std::string text = std::move(buffer).str();
        writer(text.data(), static_cast<int>(text.size()), stream);
        return 0;
    });
}

}  // namespace Tarnwell
