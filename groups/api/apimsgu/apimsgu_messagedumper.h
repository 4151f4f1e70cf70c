// Messages as text, for people who look for a fault:
//
//     ZRK_LOG(TRACE) << MessageUtil::MessageHexDumper(&prolog, &payload);
//
// Secrets show their length only.
#pragma once

#include <iosfwd>

#include "apimsg_classictick.h"
#include "apimsgu_messageutil.h"

namespace Tarnwell::apimsgu {

// Header, options and payload as bytes, and as what they mean.
class MessageUtil::MessageHexDumper {
public:
    MessageHexDumper(const apimsg::MessageProlog* prolog, const qenbb::Blob* payload)
        : d_prolog(*prolog), d_payload(*payload) {}

    friend std::ostream& operator<<(std::ostream& stream, const MessageHexDumper& dumper);

private:
    const apimsg::MessageProlog& d_prolog;
    const qenbb::Blob& d_payload;
};

// The payload of a TICKDATA message.
class MessageUtil::TickDataDumper {
public:
    explicit TickDataDumper(const qenbb::Blob* payload) : d_payload(*payload) {}

    friend std::ostream& operator<<(std::ostream& stream, const TickDataDumper& dumper);

private:
    const qenbb::Blob& d_payload;
};

class MessageUtil::TickDumper {
public:
    explicit TickDumper(const apimsg::ClassicTick* tick) : d_tick(*tick) {}

    friend std::ostream& operator<<(std::ostream& stream, const TickDumper& dumper);

private:
    const apimsg::ClassicTick& d_tick;
};

// The texts that a traced message has collected on its way. Not used by sessions.
class MessageUtil::TraceOptionPrinter {
public:
    TraceOptionPrinter(const apimsg::MessageProlog* prolog, const char* separator)
        : d_prolog(*prolog), d_separator(separator) {}

    friend std::ostream& operator<<(std::ostream& stream, const TraceOptionPrinter& printer);

private:
    const apimsg::MessageProlog& d_prolog;
    const char* d_separator;
};

// The first bytes of a packet, from an offset on. Not used by sessions.
class BufferChainDumper {
public:
    static constexpr int MAX_LENGTH = 2048;

    explicit BufferChainDumper(const qenbb::Blob* data, int offset = 0, int length = -1)
        : d_data(*data), d_offset(offset), d_length(length) {}

    friend std::ostream& operator<<(std::ostream& stream, const BufferChainDumper& dumper);

private:
    const qenbb::Blob& d_data;
    int d_offset;
    int d_length;  // negative: all
};

}  // namespace Tarnwell::apimsgu
