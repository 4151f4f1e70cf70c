// Reads the files that EncryptLogging writes, and checks the digest of every record.
#pragma once

#include <istream>
#include <memory>

#include "zrkapi_encryptlogging.h"

namespace Tarnwell {

class EncryptedLogReader {
public:
    enum Status { INITIAL, NEEDS_INPUT, RECORD_READY, FAILED };

    // Throws std::runtime_error if the file can't be opened.
    static EncryptedLogReader open(const std::string& path, const EncryptLogging::Key& key);
    EncryptedLogReader(std::unique_ptr<std::istream> input, const EncryptLogging::Key& key)
        : d_input(std::move(input)), d_key(key) {}

    // The text of the next record, or what is wrong with it. 1 at the end, and behind what is no record.
    int readNext(std::string* text);

    // How the last reading ended: NEEDS_INPUT in the middle of a record, or where the next one would begin.
    Status status() const { return d_status; }

private:
    Status readRecord(std::string* record);

    std::unique_ptr<std::istream> d_input;
    EncryptLogging::Key d_key;
    Status d_status = INITIAL;
};

}  // namespace Tarnwell
