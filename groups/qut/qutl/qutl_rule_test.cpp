#include "qutl_rule.h"

#include <gtest/gtest.h>

#include <thread>

#include "qutl_attributecontext.h"
#include "qutl_severity.h"

using namespace Tarnwell::qutl;

TEST(PatternUtil, matchesNamesAndTheirBeginnings) {
    const std::tuple<const char*, const char*, bool, bool> cases[] = {
        {"", "*", true, true},          {"abc", "*", true, true},     {"", "", true, true},
        {"a", "", false, true},         {"abc", "abc*", true, true},  {"abcd", "abc*", true, true},
        {"ab", "abc*", false, true},    {"a*", "a\\*", true, true},   {"ab", "a\\*", false, true},
        {"a\\b", "a\\\\b", true, true}, {"axb", "a*b", false, false}, {"a", "a\\", false, false},
        {"ab", "a\\b", false, false},
    };
    for (const auto& [name, pattern, isMatch, isValid] : cases) {
        EXPECT_EQ(PatternUtil::isMatch(name, pattern), isMatch) << name << ' ' << pattern;
        EXPECT_EQ(PatternUtil::isValidPattern(pattern), isValid) << pattern;
    }
}

TEST(RuleSet, holdsEachRuleOnce) {
    const auto named = [](std::string pattern) { return Rule{std::move(pattern), {}, {}}; };
    RuleSet rules;
    for (int i = 0; i < RuleSet::maxNumRules; ++i) EXPECT_GE(rules.addRule(named(std::to_string(i))), 0);
    EXPECT_EQ(rules.addRule(named("x")), -2);
    EXPECT_EQ(rules.addRule(named("5")), -1);
    const int id = rules.ruleId(named("5"));
    EXPECT_EQ(rules.removeRule(named("5")), 1);
    EXPECT_EQ(rules.removeRule(named("5")), 0);
    EXPECT_EQ(rules.addRule(named("x")), id);

    RuleSet two, reversed;
    for (const char* pattern : {"x", "y"}) two.addRule(named(pattern));
    for (const char* pattern : {"y", "x"}) reversed.addRule(named(pattern));
    EXPECT_TRUE(two == reversed);
    EXPECT_FALSE(two == rules);
    CategoryManager categories({});
    EXPECT_EQ(categories.addRules(rules), RuleSet::maxNumRules);
    EXPECT_EQ(categories.removeRules(two), 1);
    EXPECT_EQ(categories.addRules(two), 1);  // and no place for the other
    EXPECT_EQ(categories.rules()->numRules(), RuleSet::maxNumRules);
}

TEST(RuleSet, printsItsRules) {
    RuleSet rules;
    rules.addRule({"a*", {1, 2, 3, 4}, {Attribute{"user", 7}}});
    std::ostringstream text;
    rules.print(text, 0, -1);
    EXPECT_EQ(text.str(), R"([ [ pattern = "a*" thresholds = [ 1 2 3 4 ] predicateSet = [ [ "user" = 7 ] ] ] ])");
}

TEST(Rule, raisesLevelsWhereItsPredicatesHold) {
    CategoryHolder holder;
    LoggerManagerConfiguration configuration;
    CategoryManager categories(configuration);
    const Category& category = categories.setCategory("abc", &holder);
    const auto levels = [&] { return AttributeContext::determineThresholdLevels(category); };
    const ThresholdLevels own{0, Severity::ERROR, 0, 0}, raised{0, Severity::ERROR, 0, Severity::TRACE};
    const Rule rule{"ab*", {0, 0, 0, Severity::TRACE}, {Attribute{"user", 7}}};
    EXPECT_EQ(categories.addRule(rule), 1);
    EXPECT_EQ(categories.addRule(rule), 0);
    EXPECT_EQ(holder.threshold, int{Severity::TRACE});
    EXPECT_EQ(levels(), own);

    DefaultAttributeContainer container;
    container.attributes.insert({"user", 7});
    const auto position = AttributeContext::getContext().pushFront(&container);
    EXPECT_EQ(levels(), raised);
    EXPECT_TRUE(AttributeContext::getContext().hasRelevantActiveRules(category));
    std::ostringstream text;
    AttributeContext::getContext().print(text, 0, -1);
    const std::string mask = " [ 00000001 ] ";
    EXPECT_EQ(text.str(), R"([ [ [ [ "user" = 7 ] ] ] [ )" + mask + mask + "] ]");
    std::thread([&] {
        EXPECT_EQ(AttributeContext::lookupContext(), nullptr);
        EXPECT_EQ(levels(), own);
        EXPECT_FALSE(AttributeContext::lookupContext()->hasRelevantActiveRules(category));
        AttributeContext::removeContext();
        EXPECT_EQ(AttributeContext::lookupContext(), nullptr);
    }).join();
    categories.removeAllRules();
    EXPECT_EQ(levels(), own);
    EXPECT_EQ(holder.threshold, int{Severity::ERROR});
    EXPECT_EQ(categories.addRule(rule), 1);
    EXPECT_EQ(levels(), raised);
    AttributeContext::getContext().remove(position);
    EXPECT_EQ(levels(), own);
    EXPECT_EQ(categories.removeRule(rule), 1);
}
