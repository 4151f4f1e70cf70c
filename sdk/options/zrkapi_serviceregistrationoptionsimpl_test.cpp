#include "zrkapi_serviceregistrationoptionsimpl.h"

#include <gtest/gtest.h>

#include <memory>
#include <set>

#include "qavso_hostresolver.h"

namespace {

using Tarnwell::qavso::HostResolver;

using Options =
    std::unique_ptr<zrkapi_ServiceRegistrationOptions, decltype(&zrkapi_ServiceRegistrationOptions_destroy)>;

Options own(zrkapi_ServiceRegistrationOptions* options) { return {options, zrkapi_ServiceRegistrationOptions_destroy}; }

std::string groupIdOf(const Options& options) {
    std::string buffer(ZRKAPI_GROUPID_MAXLENGTH + 1, '#');
    int length = -1;
    EXPECT_EQ(zrkapi_ServiceRegistrationOptions_getGroupId(options.get(), buffer.data(), &length), 0);
    EXPECT_EQ(buffer[length], '#');
    return buffer.substr(0, length);
}

const char* lastError() { return zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG); }

}  // namespace

TEST(ServiceRegistrationOptions, areCopiedWhole) {
    const Options options = own(zrkapi_ServiceRegistrationOptions_create());
    EXPECT_EQ(zrkapi_ServiceRegistrationOptions_getServicePriority(options.get()), 2147483647);
    EXPECT_EQ(zrkapi_ServiceRegistrationOptions_getPartsToRegister(options.get()), 1);
    EXPECT_EQ(groupIdOf(options), "");

    zrkapi_ServiceRegistrationOptions_setGroupId(options.get(), std::string(100, 'g').c_str(), 100);
    EXPECT_EQ(zrkapi_ServiceRegistrationOptions_setServicePriority(options.get(), 0), 0);
    EXPECT_EQ(zrkapi_ServiceRegistrationOptions_setServicePriority(options.get(), -1), -1);
    zrkapi_ServiceRegistrationOptions_setPartsToRegister(options.get(), ZRKAPI_REGISTRATIONPARTS_OPERATIONS);
    EXPECT_EQ(zrkapi_ServiceRegistrationOptions_addActiveSubServiceCodeRange(options.get(), 0, 0xFFFFFF, 0), 0);

    const Options copy = own(zrkapi_ServiceRegistrationOptions_create());
    zrkapi_ServiceRegistrationOptions_copy(copy.get(), options.get());
    zrkapi_ServiceRegistrationOptions_copy(copy.get(), copy.get());
    const Options duplicate = own(zrkapi_ServiceRegistrationOptions_duplicate(copy.get()));
    EXPECT_EQ(groupIdOf(duplicate), std::string(64, 'g'));
    EXPECT_EQ(zrkapi_ServiceRegistrationOptions_getServicePriority(duplicate.get()), 0);
    EXPECT_EQ(zrkapi_ServiceRegistrationOptions_getPartsToRegister(duplicate.get()), 4);
    EXPECT_EQ(duplicate->activeSubServiceCodes.numCovered(), 0x1000000u);

    zrkapi_ServiceRegistrationOptions_removeAllActiveSubServiceCodeRanges(copy.get());
    EXPECT_EQ(copy->activeSubServiceCodes.numRanges(), 0u);
    EXPECT_EQ(duplicate->activeSubServiceCodes.numRanges(), 1u);
}

TEST(ServiceRegistrationOptions, refuseWrongRanges) {
    const Options options = own(zrkapi_ServiceRegistrationOptions_create());
    const struct {
        int begin, end, priority;
        const char* text;
    } cases[] = {
        {0, 0x1000000, 0, "Invalid sub-service code range specified"},
        {-1, 5, 0, "Invalid sub-service code range specified"},
        {6, 5, -1, "Invalid sub-service code range specified"},
        {1, 5, -1, "Invalid sub-service code priority specified"},
    };
    for (const auto& [begin, end, priority, text] : cases) {
        EXPECT_EQ(zrkapi_ServiceRegistrationOptions_addActiveSubServiceCodeRange(options.get(), begin, end, priority),
                  ZRKAPI_ERROR_ILLEGAL_ARG);
        EXPECT_STREQ(lastError(), text);
    }
    EXPECT_EQ(options->activeSubServiceCodes.numRanges(), 0u);
}

TEST(ServiceRegistrationOptions, refuseNull) {
    const Options options = own(zrkapi_ServiceRegistrationOptions_create());
    zrkapi_ServiceRegistrationOptions_copy(options.get(), nullptr);
    EXPECT_STREQ(lastError(), "Null ServiceRegistrationOptions");
    EXPECT_EQ(zrkapi_ServiceRegistrationOptions_duplicate(nullptr), nullptr);
    EXPECT_EQ(zrkapi_ServiceRegistrationOptions_setServicePriority(nullptr, 1), ZRKAPI_ERROR_ILLEGAL_ARG);
    zrkapi_ServiceRegistrationOptions_setGroupId(options.get(), nullptr, 5);
    EXPECT_STREQ(lastError(), "Null groupId");
    zrkapi_ServiceRegistrationOptions_setGroupId(options.get(), nullptr, 0);
    EXPECT_EQ(groupIdOf(options), "");
}

TEST(UniqueId, IsNeverTheSameTwiceAndWaitsForNoNameServer) {
    static int numLookUps = 0;
    const auto before = HostResolver::setResolveByNameCallback([](auto...) { return ++numLookUps, -1; });
    std::set<std::string> ids;
    for (int i = 0; i < 20; ++i) ids.insert(Tarnwell::ServiceRegistrationOptionsImplUtil::generateUniqueId());
    HostResolver::setResolveByNameCallback(before);
    EXPECT_EQ(numLookUps, 0);
    EXPECT_EQ(ids.size(), 20u);
    EXPECT_EQ(ids.begin()->size(), 32u);
    EXPECT_EQ(ids.begin()->find_first_not_of("0123456789ABCDEF"), std::string::npos);
}
