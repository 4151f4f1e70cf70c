// What the calling thread is doing, and which rules hold because of it.
#pragma once

#include <memory>

#include "qutl_category.h"

namespace Tarnwell::qutl {

class AttributeContext {
public:
    // The calling thread's, which is made on first use and ends with the thread.
    static AttributeContext& getContext();
    static AttributeContext* lookupContext();  // null where there is none
    static void removeContext();

    // The levels that the category has for the calling thread: its own, raised by the rules that hold.
    static ThresholdLevels determineThresholdLevels(const Category& category) {
        return category.relevantRules() == 0 ? category.levels() : getContext().raisedLevels(category);
    }

    // The container must not change until it is removed.
    using Position = AttributeContainerList::const_iterator;
    Position pushFront(const AttributeContainer* container);
    void remove(Position position);

    bool hasRelevantActiveRules(const Category& category) { return activeRules(category) != 0; }

    // The containers, the rules that hold, and those that have been looked at.
    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

private:
    uint32_t activeRules(const Category& category);
    ThresholdLevels raisedLevels(const Category& category);
    void forgetResults() { d_evaluated = d_active = 0; }

    AttributeContainerList d_containers;
    std::shared_ptr<const RuleSet> d_rules;  // that the masks speak of
    uint32_t d_evaluated = 0;
    uint32_t d_active = 0;
};

}  // namespace Tarnwell::qutl
