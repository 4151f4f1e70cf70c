#include "zrkapi_encryptlogging.h"

#include <unistd.h>

#include <algorithm>
#include <climits>
#include <deque>
#include <random>

#include "qende_base64.h"
#include "qende_md5.h"
#include "qens_filesystemutil.h"
#include "qent_timesource.h"
#include "qormt_condition.h"
#include "qors_bigendian.h"
#include "qutl_log.h"
#include "zrkapi_logfileutil.h"
#include "zrkapi_rollingoverfileappender.h"

namespace Tarnwell {

namespace {

using qens::FilesystemUtil;

ZRK_LOG_CATEGORY("zrkapi.session.EncryptLogging");

constexpr size_t MAX_NUM_WAITING = 1 << 18, MAX_BYTES_WAITING = 256 << 20;
constexpr int MAX_RECORDS_PER_LOCK = 256;             // then others get their turn
constexpr qors::TimeInterval TIME_TO_GET_LOCK(2, 0);  // at the end

qende::Md5::Digest digest(const EncryptLogging::Key& key, std::string_view text) {
    qende::Md5 md5(text.data(), int(text.size()));
    md5.update(key.data(), int(key.size()));
    qende::Md5::Digest result;
    md5.loadDigest(&result);
    return result;
}

EncryptLogging::Key randomKey() {
    EncryptLogging::Key key;
    std::random_device random;
    for (char& byte : key) byte = char(random());
    return key;
}

// Appears with its contents or not at all: the first of several processes wins, and all read what it has written.
void storeKey(const std::string& path, const EncryptLogging::Key& key) {
    std::string temporaryPath;
    const int descriptor = FilesystemUtil::createTemporaryFile(&temporaryPath, path);
    if (descriptor == -1) return;
    const bool isWritten = FilesystemUtil::writeAll(descriptor, {key.data(), key.size()}) == 0;
    if (FilesystemUtil::close(descriptor) == 0 && isWritten) {
        [[maybe_unused]] const int isTaken = link(temporaryPath.c_str(), path.c_str());
    }
    unlink(temporaryPath.c_str());
}

}  // namespace

struct EncryptLogging::Writer {
    struct Message {
        int severity;
        std::string text;
        unsigned number = 0;
    };

    Writer(const std::string& baseName, const std::string& directory, int sizeLimit, int maxNumBackups)
        : appender(baseName, directory, sizeLimit, maxNumBackups + 1) {
        if (appender.isOpen()) updateKey();
    }

    // Whoever cleans the directory up finds the key the oldest file.
    void updateKey() { key = loadKey(appender.fileName(0) + ".key", key); }

    void run();
    void writeWaiting() REQUIRES(mutex);
    void write(const Message& message);
    Message takeOldest() REQUIRES(mutex);

    // The thread's own, once it runs.
    RollingOverFileAppender appender;
    std::optional<Key> key;
    const int instanceNumber = int(std::random_device()() & INT_MAX);

    qormt::Mutex mutex;
    qormt::Condition changed{qors::SystemClockType::e_MONOTONIC};
    std::deque<Message> waiting GUARDED_BY(mutex);
    size_t numBytesWaiting GUARDED_BY(mutex) = 0;
    unsigned nextNumber GUARDED_BY(mutex) = 0;
    bool isStopping GUARDED_BY(mutex) = false;
    bool hasFileLock GUARDED_BY(mutex) = false;  // once it is stopping, it keeps that until nothing waits
};

EncryptLogging::EncryptLogging(const std::string& baseName, const std::string& directory, int sizeLimit,
                               int maxNumBackups)
    : d_writer(std::make_shared<Writer>(baseName, directory, sizeLimit, maxNumBackups)) {
    if (!d_writer->key) return;
    qormt::ThreadUtil::Handle thread;
    if (qormt::ThreadUtil::createWithSignalsBlocked(&thread, {}, [writer = d_writer] { writer->run(); }) == 0) {
        d_thread = thread;
    } else {
        ZRK_LOG(ERROR) << "Failed to start the writer of " << d_writer->appender.fileName(0);
    }
}

void EncryptLogging::finish() {
    if (!d_thread) return;
    Writer& writer = *d_writer;
    qormt::LockGuard guard(writer.mutex);
    if (std::exchange(writer.isStopping, true)) return;
    writer.changed.broadcast();
    const qors::TimeInterval deadline = qors::SystemTime::nowMonotonicClock() + TIME_TO_GET_LOCK;
    for (bool isLate = false; !writer.hasFileLock && !writer.waiting.empty();) {
        if (isLate) {
            const size_t numLost = std::exchange(writer.waiting, {}).size();
            guard.unlock();
            qormt::ThreadUtil::detach(*d_thread);
            ZRK_LOG(ERROR) << "Lost " << numLost << " records, as others have locked " << writer.appender.fileName(0);
            return;
        }
        isLate = writer.changed.timedWait(writer.mutex, deadline) != 0;
    }
    guard.unlock();
    qormt::ThreadUtil::join(*d_thread);
}

int EncryptLogging::log(int severity, const char* text) {
    if (!d_thread) return 1;
    Writer::Message message{severity, text};
    Writer& writer = *d_writer;
    const qormt::LockGuard guard(writer.mutex);
    if (writer.isStopping) return 1;
    message.number = writer.nextNumber++;
    writer.numBytesWaiting += writer.waiting.emplace_back(std::move(message)).text.size();
    while (writer.waiting.size() > MAX_NUM_WAITING ||
           (writer.numBytesWaiting > MAX_BYTES_WAITING && writer.waiting.size() > 1)) {
        writer.takeOldest();
    }
    writer.changed.signal();
    return 0;
}

void EncryptLogging::Writer::run() {
    qormt::LockGuard guard(mutex);
    while (!waiting.empty() || !isStopping) {
        if (waiting.empty()) {
            changed.wait(mutex);
            continue;
        }
        guard.unlock();
        const bool isLocked = appender.lock() == RollingOverFileAppender::WRITTEN;
        if (isLocked) updateKey();
        guard.lock();
        if (isLocked) {
            writeWaiting();
            appender.unlock();
        } else if (!waiting.empty()) {
            takeOldest();  // lost, which the appender has logged
            changed.broadcast();
        }
    }
}

void EncryptLogging::Writer::writeWaiting() {
    hasFileLock = true;
    changed.broadcast();
    for (int count = 0; !waiting.empty() && (count < MAX_RECORDS_PER_LOCK || isStopping); ++count) {
        const Message message = takeOldest();
        mutex.unlock();
        try {
            write(message);
        } catch (const std::bad_alloc&) {  // this record is lost, the process goes on
        }
        mutex.lock();
    }
    hasFileLock = false;
}

EncryptLogging::Writer::Message EncryptLogging::Writer::takeOldest() {
    Message message = std::move(waiting.front());
    waiting.pop_front();
    numBytesWaiting -= message.text.size();
    return message;
}

void EncryptLogging::Writer::write(const Message& message) {
    char time[32];
    qent::CurrentTimeSource::nowAsDatetimeUtc().printToBuffer(time, sizeof time);
    const std::string record = buildRecord(
        *key, std::string("\n") + time + ' ' + std::to_string(instanceNumber) + ' ' + std::to_string(message.number) +
                  "\n[" + qutl::Severity::toAscii(message.severity) + "] " + message.text + '\n');
    std::string line;
    qende::Base64Encoder encoder(MAX_LINE_LENGTH);
    encoder.convert(&line, record);
    encoder.endConvert(&line);
    static_cast<void>(appender.append(line + "\r\n"));  // which logs its failures
}

std::string EncryptLogging::buildRecord(const Key& key, std::string_view text) {
    const size_t paddedLength = (text.size() + 3) / 4 * 4;
    std::string record(VERSION);
    record.resize(HEADER_LENGTH);
    qors::storeBigEndian<uint32_t>(&record[VERSION.size()], uint32_t(paddedLength + sizeof(qende::Md5::Digest)));
    record.append(text).resize(HEADER_LENGTH + paddedLength);
    const qende::Md5::Digest textDigest = digest(key, text);
    return record.append(textDigest.begin(), textDigest.end());
}

std::optional<std::string> EncryptLogging::verifyRecord(const Key& key, std::string_view payload) {
    constexpr size_t digestLength = sizeof(qende::Md5::Digest);
    if (payload.size() <= digestLength + 4) return std::nullopt;
    std::string_view text = payload.substr(0, payload.size() - digestLength);
    for (int i = 0; i < 3 && text.back() == '\0'; ++i) text.remove_suffix(1);
    const qende::Md5::Digest textDigest = digest(key, text);
    if (!std::ranges::equal(textDigest, payload.substr(payload.size() - digestLength),
                            [](unsigned char a, char b) { return a == static_cast<unsigned char>(b); })) {
        return std::nullopt;
    }
    return std::string(text);
}

std::optional<EncryptLogging::Key> EncryptLogging::loadKey(const std::string& path, const std::optional<Key>& known) {
    if (!FilesystemUtil::exists(path.c_str())) storeKey(path, known ? *known : randomKey());
    const int descriptor = LogFileUtil::openPrivateFile(path, FilesystemUtil::OPEN_EXISTING);
    Key key;
    const bool isRead =
        descriptor != -1 && FilesystemUtil::read(descriptor, key.data(), int(key.size())) == int(key.size());
    if (descriptor != -1) FilesystemUtil::close(descriptor);
    if (isRead) return key;
    ZRK_LOG(ERROR) << "Failed to open " << path;
    return known;
}

}  // namespace Tarnwell
