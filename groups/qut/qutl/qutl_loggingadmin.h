// The levels of the process's categories, by their names. To be used while there is a logger manager.
// Not used by sessions.
#pragma once

#include <string_view>

namespace Tarnwell::qutl {

// Four levels are those for recording, passing, triggering and triggering all, as in ThresholdLevels. If one is
// invalid, nothing changes.
struct LoggingAdmin {
    // 0; 1 if the levels are invalid, there is one of that name, or there are as many as there may be.
    static int addCategory(std::string_view name, int record, int pass, int trigger, int triggerAll);

    // 0 for the defaults, the number of categories for a pattern, -1 for invalid levels.
    static int setDefaultThresholdLevels(int record, int pass, int trigger, int triggerAll);
    static int setThresholdLevels(std::string_view pattern, int record, int pass, int trigger, int triggerAll);
    static int setAllThresholdLevels(int record, int pass, int trigger, int triggerAll);
    static void resetDefaultThresholdLevels();  // to those that the manager was made with

    static int defaultRecordThresholdLevel();
    static int defaultPassThresholdLevel();
    static int defaultTriggerThresholdLevel();
    static int defaultTriggerAllThresholdLevel();

    // -1 if there is no such category.
    static int recordLevel(std::string_view name);
    static int passLevel(std::string_view name);
    static int triggerLevel(std::string_view name);
    static int triggerAllLevel(std::string_view name);

    static void setMaxNumCategories(int count);  // 0: any number
    static int maxNumCategories();
    static int numCategories();
};

}  // namespace Tarnwell::qutl
