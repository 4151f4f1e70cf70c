// The log of one service's traffic, which the service's definition asks for. It holds what users ask and get, so it
// lies apart from the library's own log, for the user's eyes only.
#pragma once

#include "zrkapi_encryptlogging.h"

namespace Tarnwell {

class SecureLogger {
public:
    virtual ~SecureLogger() = default;
    virtual int log(int severity, const char* text) = 0;  // 0 if the text was taken
};

// What the properties of a service definition say of its log.
struct SecureLoggingConfig {
    SecureLoggingConfig();

    // Properties that mean nothing to it are ignored.
    void apply(std::string_view key, const std::string& value);

    bool enabled = false;
    int logFileSize = 2 << 20;  // bytes
    int maxNumBackups = 3;
    std::string filePath;  // of the directory, with "/" at its end, or empty
};

class SecureLoggerImpl : public SecureLogger {
public:
    SecureLoggerImpl(std::string_view serviceName, const SecureLoggingConfig& config);
    int log(int severity, const char* text) override { return d_writer.log(severity, text); }
    void finish() { d_writer.finish(); }  // writes what has been taken, and takes no more

private:
    EncryptLogging d_writer;
};

}  // namespace Tarnwell
