// The named categories under which statements log. A category's levels decide on its records; the holders of its
// statements keep the highest of them at hand.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "qormt_mutex.h"
#include "qutl_log.h"
#include "qutl_loggermanagerconfiguration.h"
#include "qutl_rule.h"

namespace Tarnwell::qutl {

class CategoryManager;

// Lives as long as its manager, or until all who asked for it have given it back. Only the manager changes it, with its
// mutex held; anybody may read it.
class Category {
public:
    Category(const CategoryManager& manager, std::string_view name, const ThresholdLevels& levels)
        : d_manager(manager), d_name(name), d_levels(levels) {}

    const CategoryManager& manager() const { return d_manager; }
    const std::string& name() const { return d_name; }
    ThresholdLevels levels() const { return d_levels.load(std::memory_order_relaxed); }
    uint32_t relevantRules() const { return d_relevantRules.load(std::memory_order_relaxed); }  // by their ids
    // The highest level that any thread can have.
    int threshold() const { return std::max(levels().maxLevel(), d_ruleThreshold.load(std::memory_order_relaxed)); }

private:
    friend class CategoryManager;

    void setLevels(const ThresholdLevels& levels);
    void setRules(const RuleSet& rules);
    void updateHolders();
    void link(CategoryHolder* holder);
    void unlinkHolders();

    const CategoryManager& d_manager;
    const std::string d_name;
    std::atomic<ThresholdLevels> d_levels;
    std::atomic<uint32_t> d_relevantRules{0};
    std::atomic<int> d_ruleThreshold{0};
    CategoryHolder* d_holders = nullptr;
    int64_t d_numUsers = 1;  // who asked for it; most never give it back
};

// Everything that changes levels, or depends on them not changing, happens under one mutex. So no category and no
// holder misses a change.
class CategoryManager {
public:
    // With a category named "", which stands in for others when there are as many as there may be.
    explicit CategoryManager(const LoggerManagerConfiguration& configuration);
    ~CategoryManager();  // unlinks all holders

    // The category of this name, made with the default levels where it doesn't exist. A holder that has no category yet
    // is linked to it.
    Category& setCategory(std::string_view name, CategoryHolder* holder = nullptr);
    // Once for a call of setCategory(). The category goes with its last user.
    void releaseCategory(const Category& category);

    Category* lookupCategory(std::string_view name) const;
    // Null if the name exists already, or there are as many categories as there may be.
    Category* addCategory(std::string_view name, const ThresholdLevels& levels);
    // With the levels of the category whose name is the longest beginning of this one.
    Category* addCategoryHierarchically(std::string_view name);

    // Of the category of this name, or of all whose names begin with what stands before an asterisk at the pattern's
    // end. Returns their number.
    int setThresholdLevels(std::string_view pattern, const ThresholdLevels& levels);
    // Of the category of this name, which is made where it doesn't exist; null if there are as many as there may be.
    Category* setCategoryLevels(std::string_view name, const ThresholdLevels& levels);
    void setCategoryThresholdsToCurrentDefaults(Category* category);
    void setCategoryThresholdsToFactoryDefaults(Category* category);
    // Of all categories, also of those to come.
    void setAllThresholdLevels(const ThresholdLevels& levels);

    void setDefaultThresholdLevels(const ThresholdLevels& levels);
    ThresholdLevels defaultThresholdLevels() const;
    void setDefaultThresholdLevelsCallback(LoggerManagerConfiguration::ThresholdCallback callback);
    const ThresholdLevels& factoryThresholdLevels() const { return d_configuration.defaults.levels(); }

    void setMaxNumCategories(int count);  // 0: any number
    int maxNumCategories() const;
    int numCategories() const;

    // These return how many rules they have added or removed. There may be 32.
    int addRule(const Rule& rule);
    int addRules(const RuleSet& rules);
    int removeRule(const Rule& rule);
    int removeRules(const RuleSet& rules);
    void removeAllRules();
    // What they change is a new set: threads that use the one before keep it.
    std::shared_ptr<const RuleSet> rules() const;
    bool isCurrent(const std::shared_ptr<const RuleSet>& rules) const { return d_currentRules == rules.get(); }

private:
    std::string filter(std::string_view name) const;
    Category* find(std::string_view name) const REQUIRES(d_mutex);
    Category* use(std::string_view name) REQUIRES(d_mutex);  // as find(), for a new user
    Category* add(std::string_view name, const ThresholdLevels& levels) REQUIRES(d_mutex);
    int setLevels(std::string_view prefix, const ThresholdLevels& levels) REQUIRES(d_mutex);
    int changeRules(const std::function<int(RuleSet*)>& change);  // which tells how many it has changed

    const LoggerManagerConfiguration d_configuration;
    mutable qormt::Mutex d_mutex;
    ThresholdLevels d_defaultLevels GUARDED_BY(d_mutex);
    LoggerManagerConfiguration::ThresholdCallback d_thresholdCallback GUARDED_BY(d_mutex);
    unsigned d_maxNumCategories GUARDED_BY(d_mutex) = 0;
    std::map<std::string_view, std::unique_ptr<Category>> d_categories GUARDED_BY(d_mutex);  // by their own names
    std::shared_ptr<const RuleSet> d_rules GUARDED_BY(d_mutex) = std::make_shared<RuleSet>();
    std::atomic<const RuleSet*> d_currentRules{d_rules.get()};
};

}  // namespace Tarnwell::qutl
