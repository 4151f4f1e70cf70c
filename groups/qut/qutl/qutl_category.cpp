#include "qutl_category.h"

namespace Tarnwell::qutl {

void Category::setLevels(const ThresholdLevels& levels) {
    d_levels.store(levels, std::memory_order_relaxed);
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

CategoryManager::CategoryManager(const ThresholdLevels& defaultLevels) : d_defaultLevels(defaultLevels) {
    const qormt::LockGuard guard(d_mutex);
    add("", defaultLevels);
}

CategoryManager::~CategoryManager() {
    const qormt::LockGuard guard(d_mutex);
    for (const auto& [name, category] : d_categories) category->unlinkHolders();
}

Category& CategoryManager::setCategory(std::string_view name, CategoryHolder* holder) {
    const qormt::LockGuard guard(d_mutex);
    Category* category = find(name);
    if (!category) category = add(name, d_defaultLevels);
    if (!category) category = find("");
    if (holder) category->link(holder);
    return *category;
}

Category* CategoryManager::lookupCategory(std::string_view name) const {
    const qormt::LockGuard guard(d_mutex);
    return find(name);
}

Category* CategoryManager::addCategory(std::string_view name, const ThresholdLevels& levels) {
    const qormt::LockGuard guard(d_mutex);
    return find(name) ? nullptr : add(name, levels);
}

Category* CategoryManager::addCategoryHierarchically(std::string_view name) {
    const qormt::LockGuard guard(d_mutex);
    if (find(name)) return nullptr;
    const Category* parent = nullptr;
    for (size_t length = name.size(); !parent; --length) parent = find(name.substr(0, length));  // "" at the latest
    return add(name, parent->levels());
}

int CategoryManager::setThresholdLevels(std::string_view pattern, const ThresholdLevels& levels) {
    const qormt::LockGuard guard(d_mutex);
    if (pattern.ends_with('*')) return setLevels(pattern.substr(0, pattern.size() - 1), levels);
    Category* const category = find(pattern);
    if (category) category->setLevels(levels);
    return category ? 1 : 0;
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

Category* CategoryManager::find(std::string_view name) const {
    const auto found = d_categories.find(name);
    return found == d_categories.end() ? nullptr : found->second.get();
}

Category* CategoryManager::add(std::string_view name, const ThresholdLevels& levels) {
    if (d_maxNumCategories && d_categories.size() >= d_maxNumCategories) return nullptr;
    auto category = std::make_unique<Category>(name, levels);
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

}  // namespace Tarnwell::qutl
