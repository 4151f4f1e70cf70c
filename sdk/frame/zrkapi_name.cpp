#include "zrkapi_name.h"

#include <atomic>
#include <memory>
#include <vector>

#include "qormt_mutex.h"
#include "zrkapi_export.h"

namespace Tarnwell {

namespace {

// Programs read their ticks by text, on many threads: so finding a name takes no lock and writes nothing. That is safe
// as a slot is filled only once, and slots that have become too few stay for those who are still looking at them.
class NameTable {
public:
    // Never destroyed: threads and the application may use names while the process exits.
    static NameTable& instance() {
        static NameTable& table = *new NameTable;
        return table;
    }

    zrkapi_Name* find(std::string_view text) const {
        return search(*d_current.load(std::memory_order_acquire), text).second;
    }

    zrkapi_Name* intern(std::string_view text) {
        if (zrkapi_Name* const known = find(text)) return known;
        qormt::LockGuard guard(d_mutex);
        if (2 * d_numNames >= d_all.back()->size()) grow();
        auto [place, name] = search(*d_all.back(), text);
        if (name) return name;
        name = new zrkapi_Name{std::string(text)};
        (*d_all.back())[place].store(name, std::memory_order_release);
        ++d_numNames;
        return name;
    }

private:
    using Slots = std::vector<std::atomic<zrkapi_Name*>>;  // a power of two, at most half of them in use

    NameTable() { d_current = d_all.emplace_back(std::make_unique<Slots>(4096)).get(); }

    // The place of the name, and the name; or where it would come, and null.
    static std::pair<size_t, zrkapi_Name*> search(const Slots& slots, std::string_view text) {
        for (size_t hash = std::hash<std::string_view>()(text);; ++hash) {
            const size_t place = hash & (slots.size() - 1);
            zrkapi_Name* const name = slots[place].load(std::memory_order_acquire);
            if (!name || name->text == text) return {place, name};
        }
    }

    void grow() REQUIRES(d_mutex) {
        auto more = std::make_unique<Slots>(2 * d_all.back()->size());
        for (zrkapi_Name* const name : *d_all.back()) {
            if (name) (*more)[search(*more, name->text).first].store(name, std::memory_order_relaxed);
        }
        d_current = d_all.emplace_back(std::move(more)).get();
    }

    std::atomic<const Slots*> d_current;
    qormt::Mutex d_mutex;  // of those who add
    std::vector<std::unique_ptr<Slots>> d_all GUARDED_BY(d_mutex);
    size_t d_numNames GUARDED_BY(d_mutex) = 0;
};

}  // namespace

Name::Name(std::string_view text) : d_handle(NameTable::instance().intern(text)) {}

Name Name::findName(std::string_view text) { return Name(NameTable::instance().find(text)); }

}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_Name* zrkapi_Name_create(const char* text) {
    return exported([&]() -> zrkapi_Name* { return text ? Name(text) : Name(); });
}

void zrkapi_Name_destroy(zrkapi_Name*) {}

zrkapi_Name* zrkapi_Name_duplicate(zrkapi_Name* name) { return name; }

int zrkapi_Name_equalsStr(zrkapi_Name* name, const char* text) { return name && text && name->text == text; }

const char* zrkapi_Name_string(zrkapi_Name* name) { return name ? name->text.c_str() : nullptr; }

size_t zrkapi_Name_length(zrkapi_Name* name) { return name ? name->text.size() : 0; }

zrkapi_Name* zrkapi_Name_findName(const char* text) {
    return exported([&]() -> zrkapi_Name* { return text ? Name::findName(text) : Name(); });
}
