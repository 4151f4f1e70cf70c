#include "qutl_rule.h"

#include <algorithm>

#include "qorim_printer.h"

namespace Tarnwell::qutl {

namespace {

// Takes the next character off the pattern; none where that isn't an ordinary one.
std::optional<char> takeOrdinary(std::string_view* pattern) {
    const bool isEscaped = pattern->starts_with('\\');
    if (isEscaped) pattern->remove_prefix(1);
    if (pattern->empty()) return std::nullopt;
    const char character = pattern->front();
    if (isEscaped ? character != '\\' && character != '*' : character == '*') return std::nullopt;
    pattern->remove_prefix(1);
    return character;
}

}  // namespace

bool PatternUtil::isMatch(std::string_view name, std::string_view pattern) {
    for (; !pattern.empty() && pattern != "*"; name.remove_prefix(1)) {
        const std::optional<char> expected = takeOrdinary(&pattern);
        if (!expected || !name.starts_with(*expected)) return false;
    }
    return pattern == "*" || name.empty();
}

bool PatternUtil::isValidPattern(std::string_view pattern) {
    while (!pattern.empty() && pattern != "*") {
        if (!takeOrdinary(&pattern)) return false;
    }
    return true;
}

bool Rule::evaluate(const AttributeContainerList& containers) const {
    return std::ranges::all_of(predicates, [&](const Attribute& predicate) {
        return std::ranges::any_of(containers, [&](const auto* container) { return container->hasValue(predicate); });
    });
}

std::ostream& Rule::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printer.printAttribute("pattern", pattern);
    printer.printAttribute("thresholds", levels);
    printer.printAttribute("predicateSet", predicates);
    printer.end();
    return stream;
}

int RuleSet::ruleId(const Rule& rule) const {
    const auto found = std::ranges::find(rules, rule);
    return found == rules.end() ? -1 : int(found - rules.begin());
}

int RuleSet::addRule(const Rule& rule) {
    if (ruleId(rule) != -1) return -1;
    const auto place = std::ranges::find_if(rules, [](const std::optional<Rule>& held) { return !held; });
    if (place == rules.end()) return -2;
    *place = rule;
    return int(place - rules.begin());
}

int RuleSet::numRules() const { return maxNumRules - int(std::count(rules.begin(), rules.end(), std::nullopt)); }

int RuleSet::addRules(const RuleSet& others) {
    return int(std::ranges::count_if(others.rules, [this](const auto& rule) { return rule && addRule(*rule) >= 0; }));
}

int RuleSet::removeRule(const Rule& rule) {
    const int id = ruleId(rule);
    return id == -1 ? 0 : removeRuleById(id);
}

int RuleSet::removeRules(const RuleSet& others) {
    return int(std::ranges::count_if(others.rules, [this](const auto& rule) { return rule && removeRule(*rule); }));
}

std::ostream& RuleSet::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    for (const std::optional<Rule>& rule : rules) {
        if (rule) printer.printAttribute("", *rule);
    }
    printer.end();
    return stream;
}

bool RuleSet::operator==(const RuleSet& other) const { return std::ranges::is_permutation(rules, other.rules); }

uint32_t RuleSet::relevantRules(std::string_view categoryName) const {
    uint32_t mask = 0;
    for (size_t id = 0; id < rules.size(); ++id) {
        if (rules[id] && PatternUtil::isMatch(categoryName, rules[id]->pattern)) mask |= uint32_t{1} << id;
    }
    return mask;
}

}  // namespace Tarnwell::qutl
