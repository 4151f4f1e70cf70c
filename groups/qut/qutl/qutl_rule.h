// Rules raise the levels of categories for threads that do something of interest.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "qutl_attribute.h"
#include "qutl_thresholdlevels.h"

namespace Tarnwell::qutl {

// Patterns stand for one name, or, with an asterisk at their end, for all that begin so. A backslash makes an asterisk
// or a backslash an ordinary character.
struct PatternUtil {
    static bool isMatch(std::string_view name, std::string_view pattern);
    static bool isValidPattern(std::string_view pattern);
};

struct Rule {
    // Whether the thread has all attributes that the rule asks for.
    bool evaluate(const AttributeContainerList& containers) const;
    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

    bool operator==(const Rule&) const = default;

    std::string pattern;  // of the categories' names
    ThresholdLevels levels;
    std::set<Attribute> predicates;
};

// A rule's id is its place, and the number of its bit in masks.
struct RuleSet {
    static constexpr int maxNumRules = 32;

    int ruleId(const Rule& rule) const;  // -1: there is none like it
    int addRule(const Rule& rule);       // the id; -1: there is one like it; -2: there is no place
    const Rule* getRuleById(int id) const { return rules[size_t(id)] ? &*rules[size_t(id)] : nullptr; }
    int numRules() const;

    // These return how many they have added or removed.
    int addRules(const RuleSet& others);
    int removeRule(const Rule& rule);
    int removeRules(const RuleSet& others);
    int removeRuleById(int id) { return std::exchange(rules[size_t(id)], std::nullopt) ? 1 : 0; }

    // Those for categories of this name.
    uint32_t relevantRules(std::string_view categoryName) const;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
    bool operator==(const RuleSet& other) const;  // whatever the ids

    std::array<std::optional<Rule>, maxNumRules> rules;
};

}  // namespace Tarnwell::qutl
