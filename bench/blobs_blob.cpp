// What payloads go through on their way, beside the buffers of libevent and plain strings.
#include <benchmark/benchmark.h>
#include <event2/buffer.h>

#include <sstream>
#include <string>
#include <thread>

#include "qenbb_blobstreambuf.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

using namespace Tarnwell::qenbb;

namespace {

const std::string s_bytes(16'000, 'x');

// Shared pointers count without atomic operations in a process that never had a second thread. The library's has.
[[maybe_unused]] const bool s_hadThreads = (std::thread([] {}).join(), true);

PooledBlobBufferFactory& factory() {
    static PooledBlobBufferFactory result(1000);
    return result;
}

Blob blobOf(int length) {
    Blob blob(&factory());
    BlobUtil::append(&blob, s_bytes.data(), 0, length);
    return blob;
}

struct EventBuffer {
    EventBuffer() : buffer(evbuffer_new()) {}
    explicit EventBuffer(int length) : EventBuffer() { evbuffer_add(buffer, s_bytes.data(), length); }
    ~EventBuffer() { evbuffer_free(buffer); }

    evbuffer* const buffer;
};

// 64 pieces of a message behind each other.
template <int SIZE>
void appendOurs(benchmark::State& state) {
    for (auto _ : state) {
        Blob blob(&factory());
        for (int i = 0; i < 64; ++i) BlobUtil::append(&blob, s_bytes.data(), 0, SIZE);
        benchmark::DoNotOptimize(blob.length());
    }
}
BENCHMARK(appendOurs<20>)->Name("append 64 x 20 bytes/ours");
BENCHMARK(appendOurs<500>)->Name("append 64 x 500 bytes/ours");

template <int SIZE>
void appendLibevent(benchmark::State& state) {
    for (auto _ : state) {
        const EventBuffer events;
        for (int i = 0; i < 64; ++i) evbuffer_add(events.buffer, s_bytes.data(), SIZE);
        benchmark::DoNotOptimize(evbuffer_get_length(events.buffer));
    }
}
BENCHMARK(appendLibevent<20>)->Name("append 64 x 20 bytes/libevent");
BENCHMARK(appendLibevent<500>)->Name("append 64 x 500 bytes/libevent");

template <int SIZE>
void appendString(benchmark::State& state) {
    for (auto _ : state) {
        std::string text;
        for (int i = 0; i < 64; ++i) text.append(s_bytes.data(), SIZE);
        benchmark::DoNotOptimize(text.data());
    }
}
BENCHMARK(appendString<20>)->Name("append 64 x 20 bytes/string");
BENCHMARK(appendString<500>)->Name("append 64 x 500 bytes/string");

// 8000 received bytes are cut into 40 packets.
void cutOurs(benchmark::State& state) {
    for (auto _ : state) {
        Blob received = blobOf(8000);
        while (received.length() > 0) {
            Blob packet;
            BlobUtil::append(&packet, received, 0, 200);
            BlobUtil::erase(&received, 0, 200);
            benchmark::DoNotOptimize(packet.length());
        }
    }
}
BENCHMARK(cutOurs)->Name("cut into packets/ours");

void cutLibevent(benchmark::State& state) {
    for (auto _ : state) {
        const EventBuffer received(8000);
        while (evbuffer_get_length(received.buffer) > 0) {
            const EventBuffer packet;
            evbuffer_remove_buffer(received.buffer, packet.buffer, 200);
            benchmark::DoNotOptimize(evbuffer_get_length(packet.buffer));
        }
    }
}
BENCHMARK(cutLibevent)->Name("cut into packets/libevent");

void cutString(benchmark::State& state) {
    for (auto _ : state) {
        std::string received(s_bytes, 0, 8000);
        while (!received.empty()) {
            const std::string packet(received, 0, 200);
            received.erase(0, 200);
            benchmark::DoNotOptimize(packet.data());
        }
    }
}
BENCHMARK(cutString)->Name("cut into packets/string");

// The second half of 16,000 bytes is handed on.
void shareOurs(benchmark::State& state) {
    const Blob source = blobOf(16'000);
    for (auto _ : state) {
        Blob half;
        BlobUtil::append(&half, source, 8000, 8000);
        benchmark::DoNotOptimize(half.length());
    }
}
BENCHMARK(shareOurs)->Name("share 8000 bytes/ours");

void shareLibevent(benchmark::State& state) {
    for (auto _ : state) {
        const EventBuffer half;
        for (int i = 8000; i < 16'000; i += 1000) {
            evbuffer_add_reference(half.buffer, s_bytes.data() + i, 1000, nullptr, nullptr);
        }
        benchmark::DoNotOptimize(evbuffer_get_length(half.buffer));
    }
}
BENCHMARK(shareLibevent)->Name("share 8000 bytes/libevent");

void shareString(benchmark::State& state) {
    for (auto _ : state) {
        const std::string half(s_bytes, 8000, 8000);
        benchmark::DoNotOptimize(half.data());
    }
}
BENCHMARK(shareString)->Name("share 8000 bytes/string");

// Single bytes and short runs, as the BER encoder writes them.
void writeRecords(std::streambuf* buffer) {
    for (int i = 0; i < 100; ++i) {
        buffer->sputc('\x04');
        buffer->sputc('\x08');
        buffer->sputn(s_bytes.data(), 8);
    }
    benchmark::DoNotOptimize(buffer);
}

void streamOurs(benchmark::State& state) {
    for (auto _ : state) {
        Blob blob(&factory());
        OutBlobStreamBuf buffer(&blob);
        writeRecords(&buffer);
    }
}
BENCHMARK(streamOurs)->Name("write short pieces/ours");

void streamStringbuf(benchmark::State& state) {
    for (auto _ : state) {
        std::stringbuf buffer(std::ios::out);
        writeRecords(&buffer);
    }
}
BENCHMARK(streamStringbuf)->Name("write short pieces/stringbuf");

}  // namespace
