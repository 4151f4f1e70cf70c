// The last word on a negotiated connection: its socket may be replaced by another one before it is handed over.
#pragma once

#include <memory>

#include "apism_sessioninfo.h"
#include "qavso_streamsocket.h"
#include "qor_function.h"

namespace Tarnwell::apicm {

// Lives on the thread of the attempt's event manager.
class SocketTransformer {
public:
    enum Result { SUCCESS, TIMEOUT, FAILED, INTERNAL_ERROR, CANCELLED };
    static const char* toString(int result);

    // Called at most once, maybe inside start(): with the socket after a success, else without.
    using Callback = qor::function<void(int result, std::unique_ptr<qavso::StreamSocket> socket)>;

    virtual ~SocketTransformer() = default;

    [[nodiscard]] virtual int start() = 0;  // another result than 0: there will be no callback
    virtual void cancel() = 0;              // the attempt has ended, and lets go of this
};

class SocketTransformerFactory {
public:
    virtual ~SocketTransformerFactory() = default;
    virtual std::shared_ptr<SocketTransformer> create(std::unique_ptr<qavso::StreamSocket> socket,
                                                      const apism::SessionInfo& info,
                                                      SocketTransformer::Callback callback) = 0;
};

}  // namespace Tarnwell::apicm
