#include "zrkapi_exception.h"

#include <gmock/gmock.h>

#include <typeindex>

#include "zrkapi_elementutil.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_messageimpl.h"

namespace Tarnwell::objects {
namespace {

TEST(ExceptionMapper, throwsTheExceptionOfTheCodeWithItsOwnCopyOfTheText) {
    const std::pair<int, std::type_index> cases[] = {{0x20005, typeid(DuplicateCorrelationIdException)},
                                                     {0x1000B, typeid(InvalidStateException)},
                                                     {0x20002, typeid(InvalidArgumentException)},
                                                     {0x4000C, typeid(InvalidConversionException)},
                                                     {0x5000B, typeid(IndexOutOfRangeException)},
                                                     {0x60003, typeid(NotFoundException)},
                                                     {0x7000D, typeid(FieldNotFoundException)},
                                                     {0x80013, typeid(UnsupportedOperationException)},
                                                     {0x30008, typeid(Exception)},
                                                     {6, typeid(Exception)}};
    for (const auto& [code, type] : cases) {
        try {
            ExceptionMapper::throwForCode(fail(code, "the reason"));
        } catch (const Exception& exception) {
            fail(code, "a later one");
            EXPECT_EQ(std::type_index(typeid(exception)), type) << code;
            EXPECT_STREQ(exception.what(), "the reason");
        }
    }
}

TEST(MessageUtil, throwsPastTheLastCorrelationId) {
    const OwnedCorrelationId id = CorrelationIdUtil::generate();
    const Ref<MessageImpl> message = make<MessageImpl>(nullptr, id);
    EXPECT_EQ(CorrelationKey(MessageUtil::correlationId(message.get(), 0)), CorrelationKey(id));
    EXPECT_THAT([&] { MessageUtil::correlationId(message.get(), 1); },
                testing::ThrowsMessage<IndexOutOfRangeException>("index >= numCorrelationIds"));
}

}  // namespace
}  // namespace Tarnwell::objects
