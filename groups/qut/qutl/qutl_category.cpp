#include "qutl_category.h"

#include <utility>

namespace Tarnwell::qutl {

void Category::setLevels(const ThresholdLevels& levels) {
    d_levels.store(levels, std::memory_order_relaxed);
    updateHolders();
}

void Category::setRules(const RuleSet& rules) {
    const uint32_t relevant = rules.relevantRules(d_name);
    int threshold = 0;
    for (size_t id = 0; id < RuleSet::maxNumRules; ++id) {
        if (relevant >> id & 1) threshold = std::max(threshold, rules.rules[id]->levels.maxLevel());
    }
    d_relevantRules.store(relevant, std::memory_order_relaxed);
    d_ruleThreshold.store(threshold, std::memory_order_relaxed);
    updateHolders();
}

void Category::updateHolders() {
    for (CategoryHolder* holder = d_holders; holder; holder = holder->next) {
        holder->threshold.store(threshold(), std::memory_order_relaxed);
    }
}

void Category::link(CategoryHolder* holder) {
    if (holder->category.load(std::memory_order_relaxed)) return;
    holder->next = d_holders;
    d_holders = holder;
    holder->threshold.store(threshold(), std::memory_order_relaxed);
    holder->category.store(this, std::memory_order_release);
}

void Category::unlinkHolders() {
    while (CategoryHolder* const holder = d_holders) {
        d_holders = holder->next;
        holder->next = nullptr;
        holder->threshold = CategoryHolder::UNLINKED;
        holder->category = nullptr;
    }
}

CategoryManager::CategoryManager(const LoggerManagerConfiguration& configuration)
    : d_configuration(configuration),
      d_defaultLevels(configuration.defaults.levels()),
      d_thresholdCallback(configuration.defaultThresholdCallback) {
    const qormt::LockGuard guard(d_mutex);
    add("", d_defaultLevels);
}

CategoryManager::~CategoryManager() {
    const qormt::LockGuard guard(d_mutex);
    for (const auto& [name, category] : d_categories) category->unlinkHolders();
}

Category& CategoryManager::setCategory(std::string_view name, CategoryHolder* holder) {
    const std::string filteredName = filter(name);
    qormt::LockGuard guard(d_mutex);
    Category* category = use(filteredName);
    if (!category && d_thresholdCallback) {
        auto callback = d_thresholdCallback;
        guard.unlock();
        const ThresholdLevels levels = std::exchange(callback, nullptr)(filteredName);
        guard.lock();
        category = use(filteredName);
        if (!category) category = add(filteredName, levels);
    }
    if (!category) category = add(filteredName, d_defaultLevels);
    if (!category) category = use("");
    if (holder) category->link(holder);
    return *category;
}

void CategoryManager::releaseCategory(const Category& category) {
    const qormt::LockGuard guard(d_mutex);
    const auto found = d_categories.find(category.name());
    if (--found->second->d_numUsers == 0) d_categories.erase(found);
}

Category* CategoryManager::lookupCategory(std::string_view name) const {
    const std::string filteredName = filter(name);
    const qormt::LockGuard guard(d_mutex);
    return find(filteredName);
}

Category* CategoryManager::addCategory(std::string_view name, const ThresholdLevels& levels) {
    const std::string filteredName = filter(name);
    const qormt::LockGuard guard(d_mutex);
    return find(filteredName) ? nullptr : add(filteredName, levels);
}

Category* CategoryManager::addCategoryHierarchically(std::string_view name) {
    const std::string filteredName = filter(name);
    const qormt::LockGuard guard(d_mutex);
    if (find(filteredName)) return nullptr;
    std::string_view beginning = filteredName;
    while (!find(beginning)) beginning.remove_suffix(1);  // there is always ""
    return add(filteredName, find(beginning)->levels());
}

int CategoryManager::setThresholdLevels(std::string_view pattern, const ThresholdLevels& levels) {
    const std::string filteredName = filter(pattern);
    const qormt::LockGuard guard(d_mutex);
    if (pattern.ends_with('*')) return setLevels(pattern.substr(0, pattern.size() - 1), levels);
    Category* const category = find(filteredName);
    if (category) category->setLevels(levels);
    return category ? 1 : 0;
}

Category* CategoryManager::setCategoryLevels(std::string_view name, const ThresholdLevels& levels) {
    const std::string filteredName = filter(name);
    const qormt::LockGuard guard(d_mutex);
    Category* const category = find(filteredName);
    if (!category) return add(filteredName, levels);
    category->setLevels(levels);
    return category;
}

void CategoryManager::setCategoryThresholdsToCurrentDefaults(Category* category) {
    const qormt::LockGuard guard(d_mutex);
    category->setLevels(d_defaultLevels);
}

void CategoryManager::setCategoryThresholdsToFactoryDefaults(Category* category) {
    const qormt::LockGuard guard(d_mutex);
    category->setLevels(factoryThresholdLevels());
}

void CategoryManager::setAllThresholdLevels(const ThresholdLevels& levels) {
    const qormt::LockGuard guard(d_mutex);
    d_defaultLevels = levels;
    setLevels("", levels);
}

void CategoryManager::setDefaultThresholdLevels(const ThresholdLevels& levels) {
    const qormt::LockGuard guard(d_mutex);
    d_defaultLevels = levels;
}

ThresholdLevels CategoryManager::defaultThresholdLevels() const {
    const qormt::LockGuard guard(d_mutex);
    return d_defaultLevels;
}

void CategoryManager::setDefaultThresholdLevelsCallback(LoggerManagerConfiguration::ThresholdCallback callback) {
    const qormt::LockGuard guard(d_mutex);
    d_thresholdCallback.swap(callback);
}

void CategoryManager::setMaxNumCategories(int count) {
    const qormt::LockGuard guard(d_mutex);
    d_maxNumCategories = unsigned(count);
}

int CategoryManager::maxNumCategories() const {
    const qormt::LockGuard guard(d_mutex);
    return int(d_maxNumCategories);
}

int CategoryManager::numCategories() const {
    const qormt::LockGuard guard(d_mutex);
    return int(d_categories.size());
}

int CategoryManager::addRule(const Rule& rule) {
    return changeRules([&](RuleSet* held) { return held->addRule(rule) >= 0 ? 1 : 0; });
}

int CategoryManager::addRules(const RuleSet& rules) {
    return changeRules([&](RuleSet* held) { return held->addRules(rules); });
}

int CategoryManager::removeRule(const Rule& rule) {
    return changeRules([&](RuleSet* held) { return held->removeRule(rule); });
}

int CategoryManager::removeRules(const RuleSet& rules) {
    return changeRules([&](RuleSet* held) { return held->removeRules(rules); });
}

void CategoryManager::removeAllRules() {
    changeRules([](RuleSet* held) { return std::exchange(*held, {}).numRules(); });
}

std::shared_ptr<const RuleSet> CategoryManager::rules() const {
    const qormt::LockGuard guard(d_mutex);
    return d_rules;
}

std::string CategoryManager::filter(std::string_view name) const {
    return d_configuration.categoryNameFilter ? d_configuration.categoryNameFilter(name) : std::string(name);
}

Category* CategoryManager::find(std::string_view name) const {
    const auto found = d_categories.find(name);
    return found == d_categories.end() ? nullptr : found->second.get();
}

Category* CategoryManager::use(std::string_view name) {
    Category* const category = find(name);
    if (category) ++category->d_numUsers;
    return category;
}

Category* CategoryManager::add(std::string_view name, const ThresholdLevels& levels) {
    if (d_maxNumCategories && d_categories.size() >= d_maxNumCategories) return nullptr;
    auto category = std::make_unique<Category>(*this, name, levels);
    category->setRules(*d_rules);
    const std::string_view key = category->name();
    return d_categories.emplace(key, std::move(category)).first->second.get();
}

int CategoryManager::setLevels(std::string_view prefix, const ThresholdLevels& levels) {
    int count = 0;
    for (auto i = d_categories.lower_bound(prefix); i != d_categories.end() && i->first.starts_with(prefix); ++i) {
        i->second->setLevels(levels);
        ++count;
    }
    return count;
}

int CategoryManager::changeRules(const std::function<int(RuleSet*)>& change) {
    const qormt::LockGuard guard(d_mutex);
    const auto rules = std::make_shared<RuleSet>(*d_rules);
    const int numChanged = change(rules.get());
    if (numChanged == 0) return 0;
    d_rules = rules;
    d_currentRules = rules.get();
    for (const auto& [name, category] : d_categories) category->setRules(*rules);
    return numChanged;
}

}  // namespace Tarnwell::qutl
