#include "qutl_attributecontext.h"

namespace Tarnwell::qutl {

AttributeContext& AttributeContext::getContext() {
    static thread_local AttributeContext context;
    return context;
}

AttributeContext::Position AttributeContext::pushFront(const AttributeContainer* container) {
    forgetResults();
    return d_containers.insert(d_containers.begin(), container);
}

void AttributeContext::remove(Position position) {
    forgetResults();
    d_containers.erase(position);
}

ThresholdLevels AttributeContext::raisedLevels(const Category& category) {
    if (!category.manager().isCurrent(d_rules)) {
        d_rules = category.manager().rules();
        forgetResults();
    }
    const uint32_t relevant = category.relevantRules();
    ThresholdLevels levels = category.levels();
    for (size_t id = 0; id < RuleSet::maxNumRules; ++id) {
        const uint32_t bit = uint32_t{1} << id;
        const std::optional<Rule>& rule = d_rules->rules[id];
        if (!(relevant & bit) || !rule) continue;
        if (!(d_evaluated & bit)) {
            d_evaluated |= bit;
            if (rule->evaluate(d_containers)) d_active |= bit;
        }
        if (d_active & bit) levels.raiseTo(rule->levels);
    }
    return levels;
}

}  // namespace Tarnwell::qutl
