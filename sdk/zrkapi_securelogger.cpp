#include "zrkapi_securelogger.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "zrkapi_loggingutil.h"

namespace Tarnwell {

namespace {

std::string directory(const char* variable, const char* defaultPath) {
    std::string path = LoggingUtil::getEnv(variable, defaultPath);
    if (!path.empty() && !path.ends_with('/')) path += '/';
    return path;
}

// The values come from the network.
int toNumber(const std::string& text, int64_t unit, int maximum) {
    const int64_t number = std::clamp<int64_t>(std::strtoll(text.c_str(), nullptr, 10), 0, INT_MAX);
    return int(std::min<int64_t>(number * unit, maximum));
}

std::string baseName(std::string_view serviceName) {
    std::string name(serviceName);
    std::ranges::replace(name, '/', '_');
    return name;
}

}  // namespace

SecureLoggingConfig::SecureLoggingConfig() : filePath(directory("TEMP", ".")) {}

void SecureLoggingConfig::apply(std::string_view key, const std::string& value) {
    if (key == "Logging.Enabled") {
        enabled = value == "true";
    } else if (key == "Logging.FilePath") {  // no service may choose where to write
        if (value == "temp") filePath = directory("TEMP", ".");
        if (value == "home") filePath = directory("HOME", "");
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
