#include "apiu_useragentinfo.h"

#include <sys/utsname.h>

#include <algorithm>
#include <array>
#include <fstream>
#include <map>
#include <span>

#include "qavso_hostresolver.h"
#include "qens_processutil.h"
#include "qutl_log.h"

namespace Tarnwell::apiu {
namespace {

constexpr NameValueFormat fieldFormat(bool isEscaped) {
    return isEscaped ? NameValueFormat{';', ':', ":;?%", ":;?%"} : NameValueFormat{';', ':', "", ""};
}

// Its values are texts of fields, whose escape sequences must pass.
constexpr NameValueFormat categoryFormat(bool isEscaped) {
    return isEscaped ? NameValueFormat{'&', '=', "=&?%", "=&"} : NameValueFormat{'&', '=', "", ""};
}

struct DefaultFieldCategory {
    std::string_view prefix;
    std::span<const std::string_view> keys;
};
constexpr std::string_view USER_AGENT_KEYS[] = {"Library:", "Version:", "Pid:", "Pname:", "CmdLine:", "Hostname:"};
constexpr std::string_view OS_KEYS[] = {"Name:", "Version:", "Patch:", "VMVersion:", "VMVendor:"};
constexpr DefaultFieldCategory defaultFieldCategories[] = {{"UserAgent=", USER_AGENT_KEYS}, {"OS=", OS_KEYS}};

// The names and values of the category's keys, in the order of the text.
NameValuePairs searchFields(std::string_view text, const DefaultFieldCategory& category) {
    std::map<size_t, std::string_view> keys;
    for (const std::string_view key : category.keys) {
        const size_t position = text.find(key);
        if (position == text.npos) continue;
        if (key == category.keys.front() || position == 0 || text[position - 1] == ';') keys[position] = key;
    }
    NameValuePairs fields;
    for (const auto& [position, key] : keys) {
        std::string_view value = text.substr(position + key.size());
        value = value.substr(0, value.find(';'));
        if (value.ends_with('&')) value.remove_suffix(1);
        fields.emplace_back(key.substr(0, key.size() - 1), value);
    }
    return fields;
}

// Its beginning, with a blank behind each argument.
std::string getCommandLine() {
    std::array<char, 512> buffer;
    std::ifstream file("/proc/self/cmdline");
    std::string line(buffer.data(), static_cast<size_t>(file.read(buffer.data(), buffer.size()).gcount()));
    std::replace(line.begin(), line.end(), '\0', ' ');
    return line;
}

}  // namespace

NameValuePairs& UserAgentInfo::findOrAdd(std::string_view category) {
    const auto found = std::ranges::find(d_categories, category, &Category::name);
    return found != d_categories.end() ? found->fields
                                       : d_categories.emplace_back(Category{std::string(category), {}}).fields;
}

void UserAgentInfo::add(std::string_view name, std::string_view value, std::string_view category) {
    findOrAdd(category).emplace_back(name, value);
}

void UserAgentInfo::addDefaults() {
    ZRK_LOG_CATEGORY("UserAgentInfo::addDefaults");
    const auto addIfKnown = [&](const char* name, const std::string& value, const char* description) {
        if (!value.empty()) return add(name, value, "UserAgent");
        ZRK_LOG(DEBUG) << "Failed to get " << description;
    };
    add("Pid", std::to_string(qens::ProcessUtil::getProcessId()), "UserAgent");
    addIfKnown("Pname", qens::ProcessUtil::getProcessName(), "Process Name");
    addIfKnown("CmdLine", getCommandLine(), "CommandLine");
    std::string hostname;
    if (qavso::HostResolver::getLocalHostname(&hostname) != 0) hostname.clear();
    addIfKnown("Hostname", hostname, "local host name");

    utsname system;
    if (uname(&system) != 0) {
        ZRK_LOG(DEBUG) << "Failed to get OS information";
        return;
    }
    add("Name", system.sysname, "OS");
    add("Version", system.release, "OS");
    add("Patch", system.version, "OS");
}

bool UserAgentInfo::getField(std::string* value, std::string_view name, std::string_view category) const {
    ZRK_LOG_CATEGORY("UserAgentInfo::getField");
    const auto found = std::ranges::find(d_categories, category, &Category::name);
    if (found == d_categories.end()) {
        ZRK_LOG(DEBUG) << "Category " << category << " Not Found";
        return false;
    }
    for (const auto& field : found->fields) {
        if (field.first != name) continue;
        *value = field.second;
        ZRK_LOG(TRACE) << "Found field: " << name << " value is: " << *value;
        return true;
    }
    ZRK_LOG(DEBUG) << "Could not find field: " << name << " in the map, for the category " << category;
    return false;
}

std::string UserAgentInfo::encode(bool isEscaped) const {
    NameValuePairs texts;
    for (const auto& [name, fields] : d_categories) texts.emplace_back(name, fieldFormat(isEscaped).encode(fields));
    return categoryFormat(isEscaped).encode(texts);
}

bool UserAgentInfo::initialize(std::string_view text, bool isEscaped) {
    ZRK_LOG_CATEGORY("UserAgentInfo::initialize");
    ZRK_LOG(TRACE) << "Attempting to parse: " << text;
    NameValuePairs texts;
    std::string error;
    if (const int rc = categoryFormat(isEscaped).parse(&texts, &error, text)) {
        ZRK_LOG(DEBUG) << "Could not parse user agent - rc: " << rc << "Error " << error;
        return false;
    }
    for (const auto& [category, fields] : texts) {
        if (const int rc = fieldFormat(isEscaped).parse(&findOrAdd(category), &error, fields)) {
            ZRK_LOG(DEBUG) << "Could not parse NameValuePair - rc: " << rc << " for Category " << category
                           << " with error" << error;
            d_categories.clear();
            return false;
        }
    }
    return true;
}

void UserAgentInfo::initializeDefaultFields(std::string_view text) {
    ZRK_LOG_CATEGORY("UserAgentInfo::initializeDefaultFields");
    ZRK_LOG(TRACE) << "Attempting to extract default fields: " << text;
    std::map<size_t, const DefaultFieldCategory*> categories;
    for (const DefaultFieldCategory& category : defaultFieldCategories) {
        if (const size_t position = text.find(category.prefix); position != text.npos) categories[position] = &category;
    }
    for (const auto& [position, category] : categories) {
        const auto next = categories.upper_bound(position);
        const std::string_view upToNext = text.substr(0, next == categories.end() ? text.npos : next->first);
        const std::string_view categoryName = category->prefix.substr(0, category->prefix.size() - 1);
        for (const auto& [name, value] : searchFields(upToNext.substr(position + category->prefix.size()), *category)) {
            ZRK_LOG(TRACE) << "Found " << categoryName << " -> " << name << " : " << value;
            add(name, value, categoryName);
        }
    }
}

}  // namespace Tarnwell::apiu
