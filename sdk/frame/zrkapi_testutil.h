// What tests of exported functions share.
#pragma once

#include <gtest/gtest.h>
#include <zrkapi.h>

#include <string>
#include <vector>

namespace Tarnwell {

// Whether a call returned the code, and left the text as the last error.
inline testing::AssertionResult failsWith(int rc, int code, const std::string& text) {
    const std::string said = zrkapi_getLastErrorDescription(rc);
    if (rc == code && said == text) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "code " << rc << ": " << said;
}

// What a printing function hands to its writer, in one call.
template <class Handle, class Object>
std::string printed(int (*print)(Handle*, zrkapi_StreamWriter, void*, int, int), Object* object, int level,
                    int spacesPerLevel) {
    std::vector<std::string> texts;
    const auto write = [](const char* data, int length, void* stream) {
        static_cast<std::vector<std::string>*>(stream)->emplace_back(data, length);
        return 1;
    };
    EXPECT_EQ(print(object, write, &texts, level, spacesPerLevel), 0);
    EXPECT_EQ(texts.size(), 1u);
    return texts.empty() ? "" : texts[0];
}

}  // namespace Tarnwell
