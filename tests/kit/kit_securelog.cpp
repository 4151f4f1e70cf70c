#include "kit_securelog.h"

#include <openssl/evp.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace Tarnwell::kit {

SecureLog::SecureLog() : d_folder(std::filesystem::temp_directory_path() / "securelog.XXXXXX") {
    if (!mkdtemp(d_folder.data())) std::abort();
    setenv("TEMP", d_folder.c_str(), 1);
}

SecureLog::~SecureLog() {
    unsetenv("TEMP");
    std::filesystem::remove_all(d_folder);
}

apisvsch::ServiceDefinition SecureLog::enabledIn(apisvsch::ServiceDefinition definition) {
    for (apisvsch::Service& service : definition.service) service.property.push_back({"Logging.Enabled", "true"});
    return definition;
}

std::string SecureLog::text() const {
    std::string text;
    for (const auto& entry : std::filesystem::directory_iterator(d_folder)) {
        if (entry.path().extension() == ".key") continue;
        std::ifstream file(entry.path());
        for (std::string line; file >> line;) {
            std::vector<unsigned char> bytes(line.size());
            const auto* const base64 = reinterpret_cast<const unsigned char*>(line.data());
            const int length = EVP_DecodeBlock(bytes.data(), base64, static_cast<int>(line.size()));
            if (length > 0) text.append(bytes.begin(), bytes.begin() + length);
        }
    }
    return text;
}

}  // namespace Tarnwell::kit
