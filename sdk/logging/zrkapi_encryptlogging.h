// Writes the secure log of a service on a thread of its own. A record is a text with a digest, which shows whether
// anybody without the key has changed it; it is not enciphered. In the file it stands in Base64:
//
//     4 bytes    01 00 00 00, the version
//     4 bytes    the length of what follows, most significant byte first
//     the text   and up to 3 zeros, so that its length is a multiple of 4
//     16 bytes   MD5 digest of the text and the key
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "qormt_threadutil.h"

namespace Tarnwell {

class EncryptLogging {
public:
    using Key = std::array<char, 16>;

    // The files are those of RollingOverFileAppender, and the key's, whose name is that of the current file and ".key".
    EncryptLogging(const std::string& baseName, const std::string& directory, int sizeLimit, int maxNumBackups);
    ~EncryptLogging() { finish(); }
    EncryptLogging(const EncryptLogging&) = delete;
    EncryptLogging& operator=(const EncryptLogging&) = delete;

    // Returns at once; from any thread. 1: the files couldn't be opened, or it has finished.
    int log(int severity, const char* text);

    // Writes what is waiting, and ends. Should another process keep the files locked, it gives up after two seconds.
    void finish();

    static constexpr std::string_view VERSION{"\1\0\0\0", 4};
    static constexpr size_t HEADER_LENGTH = 8;
    static constexpr int MAX_LINE_LENGTH = 76;  // of the Base64 text; each record is followed by the end of its line

    static std::string buildRecord(const Key& key, std::string_view text);
    // The text of a record's part behind the length; none if it or its digest has been changed.
    static std::optional<std::string> verifyRecord(const Key& key, std::string_view payload);

    // Reads the key. Where there is none, it stores the known one, or else a new one; and it falls back on the known
    // one.
    static std::optional<Key> loadKey(const std::string& path, const std::optional<Key>& known = std::nullopt);

private:
    struct Writer;

    // The thread keeps it: one that never gets the lock is left alone.
    const std::shared_ptr<Writer> d_writer;
    std::optional<qormt::ThreadUtil::Handle> d_thread;  // none: nothing can be logged
};

}  // namespace Tarnwell
