// The bytes that wait to be sent on a connection. Long payloads stay in the buffers in which they came. Short ones, and
// all headers, are copied side by side: their buffers go back on the thread that took them, a queue of them holds no
// more memory than bytes, and the system gets them in few pieces.
#pragma once

#include <span>
#include <vector>

#include "qavmt_framedblob.h"
#include "qavso_iovecutil.h"
#include "qenbb_blob.h"

namespace Tarnwell::qavmt {

// One thread at a time.
class WriteQueue {
public:
    static constexpr int MAX_COPIED_LENGTH = 1024;

    bool isEmpty() const { return d_first == d_slices.size(); }
    void append(const FramedBlob& message);  // the whole of it, or nothing where memory runs out

    // Points the buffers at the next bytes to send. Returns the number of those that it has set.
    int gather(std::span<qavso::ConstBuffer> buffers) const;
    void consume(int length);

private:
    struct Slice {
        std::shared_ptr<char> owner;
        const char* data;
        int length;
    };

    void appendParts(const FramedBlob& message);
    void copy(std::string_view bytes);
    void fetchRoom(int length);

    std::vector<Slice> d_slices;
    size_t d_first = 0;  // those before it are sent
    qenbb::BlobBuffer d_copies;
    int d_numCopied = 0;  // bytes of that buffer
};

}  // namespace Tarnwell::qavmt
