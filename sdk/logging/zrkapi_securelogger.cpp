#include "zrkapi_securelogger.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "zrkapi_logfileutil.h"

namespace Tarnwell {

namespace {

// The values come from the network.
int toNumber(const std::string& text, int64_t unit, int maximum) {
    const int64_t number = std::clamp<int64_t>(std::strtoll(text.c_str(), nullptr, 10), 0, INT_MAX);
    return int(std::min<int64_t>(number * unit, maximum));
}

// So does the name. A zero in it would end the path early, at any file of the directory.
std::string baseName(std::string_view serviceName) {
    std::string name(serviceName);
    std::ranges::replace_if(
        name, [](char character) { return character == '/' || character == '\0'; }, '_');
    return name;
}

}  // namespace

SecureLoggingConfig::SecureLoggingConfig() : filePath(LogFileUtil::tempDirectory()) {}

void SecureLoggingConfig::apply(std::string_view key, const std::string& value) {
    if (key == "Logging.Enabled") {
        enabled = value == "true";
    } else if (key == "Logging.FilePath") {  // no service may choose where to write
        if (value == "temp") filePath = LogFileUtil::tempDirectory();
        if (value == "home") filePath = LogFileUtil::homeDirectory();
    } else if (key == "Logging.Rotation.LogFileSize") {
        const bool isInMegabytes = value.find("MB") != std::string::npos;
        logFileSize = toNumber(value, isInMegabytes ? 1 << 20 : 1, INT_MAX);
        if (logFileSize == 0) logFileSize = SecureLoggingConfig().logFileSize;
    } else if (key == "Logging.Rotation.MaxNumBackups") {
        maxNumBackups = toNumber(value, 1, INT_MAX - 1);
    }
}

SecureLoggerImpl::SecureLoggerImpl(std::string_view serviceName, const SecureLoggingConfig& config)
    : d_writer(baseName(serviceName), config.filePath, config.logFileSize, config.maxNumBackups) {}

}  // namespace Tarnwell
