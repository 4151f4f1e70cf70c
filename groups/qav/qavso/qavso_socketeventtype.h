// What a socket can be watched for.
#pragma once

namespace Tarnwell::qavso {

struct SocketEventType {
    enum Enum {
        ACCEPT,   // a connection can be accepted
        CONNECT,  // connecting has ended, well or not
        READ,     // there is data, the end of the stream, or an error
        WRITE     // data can be written
    };
    static constexpr int COUNT = 4;
};

}  // namespace Tarnwell::qavso
