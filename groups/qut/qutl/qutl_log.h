// How every component logs:
//
//     ZRK_LOG_CATEGORY("zrkapi.session");                   // once in a scope, or a file
//     ZRK_LOG(WARN) << "Lost " << count << " messages";     // evaluates nothing where WARN is not wanted
//     ZRK_LOG_TO(d_category, INFO) << ...;                  // an object's own holder
//
// Statements never fail, and publishing leaves errno alone. They may stand under a component's own lock, since logging
// never calls back into components. Until the logger manager exists, records of severity WARN and above go to standard
// error and others nowhere.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <vector>

#include "qutl_record.h"
#include "qutl_severity.h"
#include "qutl_text.h"

namespace Tarnwell::qormt {
class Mutex;
}

namespace Tarnwell::qutl {

class Category;

// What a statement reads to decide whether it is wanted. Needs no construction, so that it works at any moment of the
// process; linked to its category on first use, which keeps the threshold up to date.
struct CategoryHolder {
    static constexpr int UNLINKED = 256;  // above every level, so that the statement asks on

    std::atomic<int> threshold{UNLINKED};
    std::atomic<const Category*> category{nullptr};
    CategoryHolder* next{nullptr};  // owned by the category
};

// Of an object with a category of its own, which goes with the last such object.
struct ObjectCategory : CategoryHolder {
    ObjectCategory() = default;
    ~ObjectCategory();
};

struct Log {
    // The category of this name, made where it doesn't exist; null while there is no manager.
    static const Category* setCategory(CategoryHolder* holder, const char* categoryName);
    static const Category* setCategory(const char* categoryName) { return setCategory(nullptr, categoryName); }
    // A new one has the levels of the category whose name is the longest beginning of its own.
    static const Category* setCategoryHierarchically(CategoryHolder* holder, const char* categoryName);

    static bool isCategoryEnabled(const CategoryHolder& holder, int severity);

    static std::shared_ptr<Record> getRecord(const Category* category, const char* fileName, int lineNumber);
    // Takes a filled record for publication; category null: to standard error.
    static void logMessage(const Category* category, int severity, std::shared_ptr<Record> record);
    static void logMessage(const Category* category, int severity, const char* fileName, int lineNumber,
                           const char* message);

    // For texts in the manner of printf. The length of the text, or -1 if it had to be cut.
    static int format(char* buffer, size_t size, const char* format, ...) __attribute__((format(printf, 3, 4)));
    // Room for such a text, of the size that the manager was configured with: the caller's own, or the one that all
    // share, which is the caller's until its mutex is released.
    static std::vector<char> obtainMessageBuffer();
    static char* obtainMessageBuffer(qormt::Mutex** mutex, int* size);
    static void releaseMessageBuffer(qormt::Mutex* mutex);
};

// A record while it is composed; it is published at its end.
class Statement {
public:
    Statement(const Category* category, const char* fileName, int lineNumber, int severity);
    ~Statement();
    Statement(const Statement&) = delete;
    Statement& operator=(const Statement&) = delete;

protected:
    std::string& message() { return d_record->message; }

private:
    const Category* d_category;
    int d_severity;
    std::shared_ptr<Record> d_record;
};

// Takes texts, numbers, and whatever can print itself.
class LogStream : public Statement {
public:
    using Statement::Statement;

    template <class T>
    LogStream& operator<<(const T& value) {
        appendText(&message(), value);
        return *this;
    }
};

// In the manner of printf.
class LogFormatter : public Statement {
public:
    using Statement::Statement;

    // The length of the text, or -1 if it had to be cut.
    int format(const char* format, ...) __attribute__((format(printf, 2, 3)));
};

// The category of a scope.
struct CategoryScope {
    CategoryHolder& holder;
    const char* name;

    CategoryHolder& linked() const {
        if (!holder.category.load(std::memory_order_acquire)) Log::setCategory(&holder, name);
        return holder;
    }
};
inline const CategoryHolder& linked(const CategoryScope& scope) { return scope.linked(); }
inline const CategoryHolder& linked(const CategoryHolder& holder) { return holder; }

inline bool isWanted(const CategoryHolder& holder, int severity) {
    return holder.threshold.load(std::memory_order_relaxed) >= severity && Log::isCategoryEnabled(holder, severity);
}

}  // namespace Tarnwell::qutl

#define ZRK_LOG_CATEGORY(name)                                      \
    static constinit ::Tarnwell::qutl::CategoryHolder zrkLogHolder; \
    [[maybe_unused]] static constexpr ::Tarnwell::qutl::CategoryScope zrkLogScope { zrkLogHolder, name }

#define ZRK_LOG(severity) ZRK_LOG_TO(zrkLogScope, severity)

#define ZRK_LOG_TO(categoryOrScope, severity) ZRK_LOG_AT(categoryOrScope, ::Tarnwell::qutl::Severity::severity)

// With a severity that is known only when it runs; that is read twice. A loop of at most one turn rather than an if, so
// that an else after the statement can't be taken for its own.
#define ZRK_LOG_AT(categoryOrScope, severity)                                                            \
    for (const ::Tarnwell::qutl::CategoryHolder* zrkHolder = &::Tarnwell::qutl::linked(categoryOrScope); \
         zrkHolder && ::Tarnwell::qutl::isWanted(*zrkHolder, severity); zrkHolder = nullptr)             \
    ::Tarnwell::qutl::LogStream(zrkHolder->category, __FILE__, __LINE__, severity)
