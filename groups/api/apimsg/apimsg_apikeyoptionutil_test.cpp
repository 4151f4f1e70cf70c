#include "apimsg_apikeyoptionutil.h"

#include <gtest/gtest.h>

#include "apimsg_serviceidentificationoptionutil.h"
#include "apimsg_vocabulary.h"

namespace Tarnwell::apimsg {
namespace {

TEST(ApiKeyOptionUtil, bringsTheKeyThroughAHeader) {
    const std::pair<size_t, int> cases[] = {{2, 3}, {3, 4}, {200, 53}};
    for (const auto& [length, numWords] : cases) {
        const std::string key(length, 'k');
        MessageProlog prolog;
        EXPECT_EQ(0, ApiKeyOptionUtil::attachApiKeyOption(&prolog, key));
        EXPECT_EQ(0, ApiKeyOptionUtil::attachApiKeyOption(&prolog, "a second one"));
        EXPECT_EQ(numWords, prolog.findOption(OptionType::PROTOCOL_OPTION_API_KEY)->numWords());
        std::string found;
        EXPECT_EQ(0, ApiKeyOptionUtil::getApiKeyFromProlog(&found, prolog));
        EXPECT_EQ(key, found);
    }
}

TEST(ApiKeyOptionUtil, reportsKeysThatDoNotFitOrAreDamaged) {
    MessageProlog prolog;
    EXPECT_EQ(0, ApiKeyOptionUtil::attachApiKeyOption(&prolog, ""));
    EXPECT_EQ(1, ApiKeyOptionUtil::attachApiKeyOption(&prolog, std::string(262140, 'k')));
    EXPECT_EQ(MessageProlog(), prolog);

    std::string key = "before";
    EXPECT_EQ(1, ApiKeyOptionUtil::getApiKeyFromProlog(&key, prolog));
    ASSERT_TRUE(prolog.addOption(OptionType::PROTOCOL_OPTION_API_KEY, "\x30\x80\x80\x09key"));
    EXPECT_EQ(1, ApiKeyOptionUtil::getApiKeyFromProlog(&key, prolog));
    EXPECT_EQ("before", key);
}

TEST(ServiceIdentificationOptionUtil, encodesWholeWords) {
    std::vector<char> data;
    EXPECT_EQ(0, ServiceIdentificationOptionUtil::encodeServiceIdentificationOption(&data, {5, {}}));
    const std::string_view expected("\x30\x80\x80\1\5\0\0\0", 8);
    EXPECT_EQ(expected, std::string_view(data.data(), data.size()));

    ServiceIdentificationOption option{1, 2};
    EXPECT_EQ(0, ServiceIdentificationOptionUtil::decodeServiceIdentificationOption(&option, expected));
    EXPECT_EQ(5, option.catalogId);
    EXPECT_FALSE(option.permissionId);
    EXPECT_EQ(1, ServiceIdentificationOptionUtil::decodeServiceIdentificationOption(&option, expected.substr(0, 4)));
}

}  // namespace
}  // namespace Tarnwell::apimsg
