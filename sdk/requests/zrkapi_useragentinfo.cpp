#include "zrkapi_useragentinfo.h"

#include <zrkapi.h>

#include "apiu_useragentinfo.h"

namespace Tarnwell {
namespace {

std::string describeProcess() {
    apiu::UserAgentInfo info;
    info.add("Library", "C++", "UserAgent");
    info.add("Version", UserAgentInfo::libraryVersion(), "UserAgent");
    info.addDefaults();
    std::string text = info.encode(true);
    text.resize((text.size() + 3) / 4 * 4);
    return text;
}

}  // namespace

std::string UserAgentInfo::libraryVersion() {
    int major, minor, patch, build;
    zrkapi_getVersionInfo(&major, &minor, &patch, &build);
    std::string version = std::to_string(major);
    for (const int number : {minor, patch, build}) version.append(".").append(std::to_string(number));
    return version;
}

const std::string& UserAgentInfo::userAgentString() {
    static const std::string& text = *new std::string(describeProcess());  // threads may send while the process exits
    return text;
}

}  // namespace Tarnwell
