/*
 * Lets levels be read and set as plain numbers, by category name, on the manager of the process.
 * The setters first put their four numbers into a ThresholdLevels, which rejects invalid ones, and
 * only then call the CategoryManager. The getters read one level, either of the defaults or of a
 * named category. No state is kept here.
 */
#include "qutl_loggingadmin.h"

#include "qutl_loggermanager.h"

namespace Tarnwell::qutl {

namespace {

// Looked up on each call, so that a manager installed later is the one that is used. There must be
// one, as the pointer is followed unchecked.
CategoryManager& categories() { return LoggerManager::singleton()->categories(); }

// The member pointer picks one of the four levels. As these are 0 to 255, -1 can't be mistaken for
// one.
int levelOf(std::string_view name, uint8_t ThresholdLevels::*level) {
    const Category* const category = categories().lookupCategory(name);
    return category ? category->levels().*level : -1;
}

}  // namespace

int LoggingAdmin::addCategory(std::string_view name, int record, int pass, int trigger, int triggerAll) {
    ThresholdLevels levels;
    // Invalid levels end the expression before the category is added, so a pass level of 256
    // leaves the name free.
    return levels.setLevels(record, pass, trigger, triggerAll) == 0 && categories().addCategory(name, levels) ? 0 : 1;
}

int LoggingAdmin::setDefaultThresholdLevels(int record, int pass, int trigger, int triggerAll) {
    ThresholdLevels levels;
    if (levels.setLevels(record, pass, trigger, triggerAll)) return -1;
    categories().setDefaultThresholdLevels(levels);
    return 0;
}

int LoggingAdmin::setThresholdLevels(std::string_view pattern, int record, int pass, int trigger, int triggerAll) {
    ThresholdLevels levels;
    // A result of 0 is no error: the levels were valid, but no category matched.
    return levels.setLevels(record, pass, trigger, triggerAll) ? -1 : categories().setThresholdLevels(pattern, levels);
}

int LoggingAdmin::setAllThresholdLevels(int record, int pass, int trigger, int triggerAll) {
    ThresholdLevels levels;
    if (levels.setLevels(record, pass, trigger, triggerAll)) return -1;
    // Unlike setThresholdLevels("*"), this also replaces the defaults.
    categories().setAllThresholdLevels(levels);
    return 0;
}

void LoggingAdmin::resetDefaultThresholdLevels() {
    categories().setDefaultThresholdLevels(categories().factoryThresholdLevels());
}

int LoggingAdmin::defaultRecordThresholdLevel() { return categories().defaultThresholdLevels().record; }
int LoggingAdmin::defaultPassThresholdLevel() { return categories().defaultThresholdLevels().pass; }
int LoggingAdmin::defaultTriggerThresholdLevel() { return categories().defaultThresholdLevels().trigger; }
int LoggingAdmin::defaultTriggerAllThresholdLevel() { return categories().defaultThresholdLevels().triggerAll; }

int LoggingAdmin::recordLevel(std::string_view name) { return levelOf(name, &ThresholdLevels::record); }
int LoggingAdmin::passLevel(std::string_view name) { return levelOf(name, &ThresholdLevels::pass); }
int LoggingAdmin::triggerLevel(std::string_view name) { return levelOf(name, &ThresholdLevels::trigger); }
int LoggingAdmin::triggerAllLevel(std::string_view name) { return levelOf(name, &ThresholdLevels::triggerAll); }

void LoggingAdmin::setMaxNumCategories(int count) { categories().setMaxNumCategories(count); }
int LoggingAdmin::maxNumCategories() { return categories().maxNumCategories(); }
int LoggingAdmin::numCategories() { return categories().numCategories(); }

}  // namespace Tarnwell::qutl
