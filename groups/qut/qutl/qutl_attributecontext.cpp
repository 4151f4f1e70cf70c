#include "qutl_attributecontext.h"

#include "qenb_bitrangeutil.h"
#include "qorim_printer.h"

namespace Tarnwell::qutl {

namespace {

thread_local std::optional<AttributeContext> t_context;

}  // namespace

AttributeContext& AttributeContext::getContext() { return t_context ? *t_context : t_context.emplace(); }
AttributeContext* AttributeContext::lookupContext() { return t_context ? &*t_context : nullptr; }
void AttributeContext::removeContext() { t_context.reset(); }

AttributeContext::Position AttributeContext::pushFront(const AttributeContainer* container) {
    forgetResults();
    return d_containers.insert(d_containers.begin(), container);
}

void AttributeContext::remove(Position position) {
    forgetResults();
    d_containers.erase(position);
}

std::ostream& AttributeContext::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printer.printIndentation();
    const qorim::Printer list(&stream, -(printer.level() + 1), spacesPerLevel);
    list.start();
    for (const AttributeContainer* container : d_containers) list.printAttribute("", *container);
    list.end();
    const qorim::Printer cache(&stream, printer.level() + 1, spacesPerLevel);
    cache.start();
    for (const uint64_t mask : {d_active, d_evaluated}) {
        qenb::BitRangeUtil::print(stream, &mask, RuleSet::maxNumRules, cache.level() + 1, spacesPerLevel);
    }
    cache.end();
    printer.end();
    return stream;
}

uint32_t AttributeContext::activeRules(const Category& category) {
    if (!category.manager().isCurrent(d_rules)) {
        d_rules = category.manager().rules();
        forgetResults();
    }
    const uint32_t relevant = category.relevantRules();
    for (int id = 0; id < RuleSet::maxNumRules; ++id) {
        const uint32_t bit = uint32_t{1} << id;
        const Rule* const rule = d_rules->getRuleById(id);
        if (!rule || !(relevant & ~d_evaluated & bit)) continue;
        d_evaluated |= bit;
        if (rule->evaluate(d_containers)) d_active |= bit;
    }
    return relevant & d_active;
}

ThresholdLevels AttributeContext::raisedLevels(const Category& category) {
    const uint32_t active = activeRules(category);
    ThresholdLevels levels = category.levels();
    for (int id = 0; id < RuleSet::maxNumRules; ++id) {
        if (active >> id & 1) levels.raiseTo(d_rules->getRuleById(id)->levels);
    }
    return levels;
}

}  // namespace Tarnwell::qutl
