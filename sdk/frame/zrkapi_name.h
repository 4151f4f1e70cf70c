// Interned texts. Equal texts have the same handle, so names are compared and hashed by address. They live as long as
// the process.
#pragma once

#include <zrkapi.h>

#include <string>
#include <string_view>

struct zrkapi_Name {
    const std::string text;
};

namespace Tarnwell {

// Converts to the handle of the C interface, null for no name.
class Name {
public:
    Name() = default;
    explicit Name(zrkapi_Name* handle) : d_handle(handle) {}
    explicit Name(std::string_view text);  // interns the text

    // No name when the text was never interned.
    static Name findName(std::string_view text);

    // What a text and a handle stand for where either may be null, and the handle decides when both are given.
    static Name findName(const char* text, zrkapi_Name* handle) {
        return handle ? Name(handle) : text ? findName(text) : Name();
    }

    const std::string& string() const { return d_handle->text; }
    operator zrkapi_Name*() const { return d_handle; }

private:
    zrkapi_Name* d_handle = nullptr;
};

// The names that the library itself compares with are constants: they are found from the start.
inline const Name s_marketDataEvent("MarketDataEvent");
inline const Name s_pageUpdate("PageUpdate");

}  // namespace Tarnwell
