#include "zrkapi_print.h"

#include "zrkapi_testutil.h"

namespace Tarnwell {

TEST(PrintTo, failsInPlaceOfHandingOverACutText) {
    std::string text;
    const auto write = [](const char* data, int length, void* stream) {
        static_cast<std::string*>(stream)->assign(data, length);
        return 1;
    };
    EXPECT_EQ(printTo(write, &text, [](std::ostream& stream) { stream << 1234.5; }), 0);
    EXPECT_EQ(text, "1234.5");

    // That is what remains of an exception in a stream that has no memory for more.
    const auto cut = [](std::ostream& stream) { (stream << "cut").setstate(std::ios::badbit); };
    EXPECT_EQ(printTo(write, &text, cut), ZRKAPI_ERROR_INTERNAL_ERROR);
    EXPECT_EQ(text, "1234.5");
}

}  // namespace Tarnwell
