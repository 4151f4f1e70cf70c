#include "zrkapi_name.h"

#include <memory>
#include <unordered_map>

#include "qormt_mutex.h"
#include "zrkapi_export.h"

namespace Tarnwell {

namespace {

struct NameTable {
    qormt::Mutex mutex;
    std::unordered_map<std::string_view, std::unique_ptr<zrkapi_Name>> names GUARDED_BY(mutex);
};

// Never destroyed: threads and the application may use names while the process exits.
NameTable& table() {
    static NameTable& table = *new NameTable;
    return table;
}

}  // namespace

Name::Name(std::string_view text) {
    NameTable& names = table();
    qormt::LockGuard guard(names.mutex);
    if (auto found = names.names.find(text); found != names.names.end()) {
        d_handle = found->second.get();
        return;
    }
    std::unique_ptr<zrkapi_Name> name(new zrkapi_Name{std::string(text)});
    d_handle = name.get();
    names.names.emplace(name->text, std::move(name));
}

Name Name::findName(std::string_view text) {
    NameTable& names = table();
    qormt::LockGuard guard(names.mutex);
    const auto found = names.names.find(text);
    return found == names.names.end() ? Name() : Name(found->second.get());
}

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
