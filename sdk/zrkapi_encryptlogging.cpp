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
#include "zrkapi_rollingoverfileappender.h"

namespace Tarnwell {

namespace {

using qens::FilesystemUtil;

ZRK_LOG_CATEGORY("zrkapi.session.EncryptLogging");

constexpr size_t MAX_NUM_WAITING = 1 << 18, MAX_BYTES_WAITING = 256 << 20;
constexpr int64_t SECONDS_TO_STOP = 2;

qende::Md5::Digest digest(const EncryptLogging::Key& key, std::string_view text) {
    qende::Md5 md5(text.data(), int(text.size()));
    md5.update(key.data(), int(key.size()));
    qende::Md5::Digest result;
    md5.loadDigest(&result);
    return result;
}

// Appears with its contents or not at all: the first of several processes wins, and all read what it has written.
void makeKey(const std::string& path) {
    EncryptLogging::Key key;
    std::random_device random;
    for (char& byte : key) byte = char(random());
    std::string temporaryPath;
    const int descriptor = FilesystemUtil::createTemporaryFile(&temporaryPath, path);
    if (descriptor == -1) return;
    const bool isWritten = FilesystemUtil::writeAll(descriptor, {key.data(), key.size()}) == 0;
    if (FilesystemUtil::close(descriptor) == 0 && isWritten)
        static_cast<void>(link(temporaryPath.c_str(), path.c_str()));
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
        if (appender.isOpen()) key = loadKey(appender.fileName(0) + ".key");
    }

    void run();
    void write(const Message& message);
    size_t numUnwritten() const REQUIRES(mutex) { return waiting.size() + isWriting; }

    // The thread's own, once it runs.
    RollingOverFileAppender appender;
    std::optional<Key> key;
    const int instanceNumber = int(std::random_device()() & INT_MAX);

    qormt::Mutex mutex;
    qormt::Condition changed{qors::SystemClockType::e_MONOTONIC};
    std::deque<Message> waiting GUARDED_BY(mutex);
    size_t numBytesWaiting GUARDED_BY(mutex) = 0;
    bool isWriting GUARDED_BY(mutex) = false;
    unsigned nextNumber GUARDED_BY(mutex) = 0;
    enum { RUNNING, STOPPING, ABANDONED } state GUARDED_BY(mutex) = RUNNING;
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

EncryptLogging::~EncryptLogging() {
    if (!d_thread) return;
    Writer& writer = *d_writer;
    qormt::LockGuard guard(writer.mutex);
    writer.state = Writer::STOPPING;
    writer.changed.broadcast();
    while (const size_t numUnwritten = writer.numUnwritten()) {
        const auto deadline = qors::SystemTime::nowMonotonicClock() + qors::TimeInterval(SECONDS_TO_STOP, 0);
        while (writer.numUnwritten() > 0 && writer.changed.timedWait(writer.mutex, deadline) == 0) {
        }
        if (writer.numUnwritten() < numUnwritten) continue;
        writer.state = Writer::ABANDONED;
        guard.unlock();
        qormt::ThreadUtil::detach(*d_thread);
        ZRK_LOG(ERROR) << "Lost " << numUnwritten << " records, as others have locked " << writer.appender.fileName(0);
        return;
    }
    guard.unlock();
    qormt::ThreadUtil::join(*d_thread);
}

int EncryptLogging::log(int severity, const char* text) {
    if (!d_thread) return 1;
    Writer::Message message{severity, text};
    Writer& writer = *d_writer;
    const qormt::LockGuard guard(writer.mutex);
    message.number = writer.nextNumber++;
    writer.numBytesWaiting += message.text.size();
    writer.waiting.push_back(std::move(message));
    while (writer.waiting.size() > MAX_NUM_WAITING || writer.numBytesWaiting > MAX_BYTES_WAITING) {
        writer.numBytesWaiting -= writer.waiting.front().text.size();
        writer.waiting.pop_front();
    }
    writer.changed.signal();
    return 0;
}

void EncryptLogging::Writer::run() {
    qormt::LockGuard guard(mutex);
    while (state != ABANDONED) {
        if (waiting.empty()) {
            if (state == STOPPING) return;
            changed.wait(mutex);
            continue;
        }
        const Message message = std::move(waiting.front());
        waiting.pop_front();
        numBytesWaiting -= message.text.size();
        isWriting = true;
        guard.unlock();
        write(message);
        guard.lock();
        isWriting = false;
        if (waiting.empty()) changed.broadcast();  // to the destructor
    }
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
    static_cast<void>(appender.write(line + "\r\n"));  // which logs its failures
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

std::optional<EncryptLogging::Key> EncryptLogging::loadKey(const std::string& path) {
    if (!FilesystemUtil::exists(path.c_str())) makeKey(path);
    const int descriptor = openPrivateFile(path, FilesystemUtil::OPEN_EXISTING);
    Key key;
    const bool isRead =
        descriptor != -1 && FilesystemUtil::read(descriptor, key.data(), int(key.size())) == int(key.size());
    if (descriptor != -1) FilesystemUtil::close(descriptor);
    if (isRead) return key;
    ZRK_LOG(ERROR) << "Failed to open " << path;
    return std::nullopt;
}

}  // namespace Tarnwell
