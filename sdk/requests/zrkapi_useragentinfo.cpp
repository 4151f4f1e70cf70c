#include "zrkapi_useragentinfo.h"

#include <zrkapi.h>

#include <atomic>
#include <memory>

#include "apiu_useragentinfo.h"
#include "qens_processutil.h"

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
    struct Description {
        const Description* const former;  // the parent process's: another thread may be looking at it
        const qens::Process process{};
        const std::string text = describeProcess();
    };
    static std::atomic<const Description*> current{nullptr};  // stays: threads may send while the process exits

    const Description* description = current;
    if (!description || !description->process.isCurrent()) {
        std::unique_ptr<const Description> own(new Description{description});
        if (current.compare_exchange_strong(description, own.get())) description = own.release();
    }
    return description->text;
}

}  // namespace Tarnwell
