#include "zrkapi_encryptedlogreader.h"

#include <algorithm>
#include <fstream>
#include <stdexcept>

#include "qende_base64.h"
#include "qors_bigendian.h"

namespace Tarnwell {

namespace {

// Appends so many characters, or those that there are: memory grows with what has been read.
bool read(std::istream& input, std::string* text, uint64_t count) {
    while (count > 0) {
        const size_t start = text->size(), wanted = size_t(std::min<uint64_t>(count, 1 << 16));
        text->resize(start + wanted);
        input.read(&(*text)[start], std::streamsize(wanted));
        text->resize(start + size_t(input.gcount()));
        if (!input) return false;
        count -= wanted;
    }
    return true;
}

// With the ends of lines within it.
uint64_t encodedLength(uint64_t length) {
    const uint64_t numCharacters = (length + 2) / 3 * 4;
    return numCharacters + (numCharacters - 1) / EncryptLogging::MAX_LINE_LENGTH * 2;
}

}  // namespace

EncryptedLogReader EncryptedLogReader::open(const std::string& path, const EncryptLogging::Key& key) {
    auto file = std::make_unique<std::ifstream>(path, std::ios::binary);
    if (!*file) throw std::runtime_error("Problem in opening the file");
    return {std::move(file), key};
}

int EncryptedLogReader::readNext(std::string* text) {
    if (d_status == FAILED) return 1;
    std::string record;
    d_status = readRecord(&record);
    if (d_status != RECORD_READY) return 1;
    const std::string_view bytes = record;
    if (!bytes.starts_with(EncryptLogging::VERSION)) {
        *text = "VERSION NOT SUPPORTED";
    } else {
        *text = EncryptLogging::verifyRecord(d_key, bytes.substr(EncryptLogging::HEADER_LENGTH))
                    .value_or("ERROR During Hash Check");
    }
    return 0;
}

EncryptedLogReader::Status EncryptedLogReader::readRecord(std::string* record) {
    constexpr size_t startLength = 12;  // characters that hold the header
    std::string text, start;
    if (!read(*d_input, &text, startLength)) return NEEDS_INPUT;
    if (qende::Base64Decoder().convert(&start, text) || start.size() < EncryptLogging::HEADER_LENGTH) return FAILED;
    const auto length = qors::loadBigEndian<uint32_t>(&start[EncryptLogging::VERSION.size()]);
    if (length > INT32_MAX) return FAILED;

    const uint64_t recordLength = EncryptLogging::HEADER_LENGTH + uint64_t{length};
    if (!read(*d_input, &text, encodedLength(recordLength) + 2 - startLength)) return NEEDS_INPUT;
    qende::Base64Decoder decoder;
    const bool isDecoded = decoder.convert(record, text) == 0 && decoder.endConvert() == 0;
    return isDecoded && record->size() == recordLength ? RECORD_READY : FAILED;
}

}  // namespace Tarnwell
