/*
 * Sets and prints socket options from one table, FIELDS, which ties each member of SocketOptions
 * to its name and its system option. apply() and print() both walk the table from first to last,
 * so its order is the order of the calls and of the output. The overloads of setValue() turn a
 * member's value into the type that setsockopt() expects. A new option needs a row here, and an
 * overload too if its type is a new one.
 */
#include "qavso_socketoptions.h"

#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <ostream>
#include <tuple>

#include "qorim_printer.h"

namespace Tarnwell::qavso {
namespace {

// Holds a pointer to a member and no value, so one constant table serves all SocketOptions
// objects.
template <class T>
struct Field {
    const char* name;
    int level, option;
    std::optional<T> SocketOptions::*value;
};

// Rows keep their own types, which is why this is a tuple and is walked with std::apply. Moving a
// row changes which options are in effect after a failure.
constexpr std::tuple FIELDS{
    Field<bool>{"DebugFlag", SOL_SOCKET, SO_DEBUG, &SocketOptions::debugFlag},
    Field<bool>{"AllowBroadcasting", SOL_SOCKET, SO_BROADCAST, &SocketOptions::allowBroadcasting},
    Field<bool>{"ReuseAddress", SOL_SOCKET, SO_REUSEADDR, &SocketOptions::reuseAddress},
    Field<bool>{"KeepAlive", SOL_SOCKET, SO_KEEPALIVE, &SocketOptions::keepAlive},
    Field<bool>{"BypassNormalRouting", SOL_SOCKET, SO_DONTROUTE, &SocketOptions::bypassNormalRouting},
    Field<LingerOptions>{"Linger", SOL_SOCKET, SO_LINGER, &SocketOptions::linger},
    Field<bool>{"LeaveOutOfBandDataInline", SOL_SOCKET, SO_OOBINLINE, &SocketOptions::leaveOutOfBandDataInline},
    Field<int>{"SendBufferSize", SOL_SOCKET, SO_SNDBUF, &SocketOptions::sendBufferSize},
    Field<int>{"ReceiveBufferSize", SOL_SOCKET, SO_RCVBUF, &SocketOptions::receiveBufferSize},
    Field<int>{"MinimumSendBufferSize", SOL_SOCKET, SO_SNDLOWAT, &SocketOptions::minimumSendBufferSize},
    Field<int>{"MinimumReceiveBufferSize", SOL_SOCKET, SO_RCVLOWAT, &SocketOptions::minimumReceiveBufferSize},
    Field<int>{"SendTimeout", SOL_SOCKET, SO_SNDTIMEO, &SocketOptions::sendTimeout},
    Field<int>{"ReceiveTimeout", SOL_SOCKET, SO_RCVTIMEO, &SocketOptions::receiveTimeout},
    Field<bool>{"TcpNoDelay", IPPROTO_TCP, TCP_NODELAY, &SocketOptions::tcpNoDelay},
};

// The size passed on is that of T, so T must be exactly the type that the system expects for the
// option.
template <class T>
int set(int handle, int level, int option, const T& value) {
    return setsockopt(handle, level, option, &value, sizeof value);
}

// Bools arrive here as ints, the form in which the system takes flags. Timeouts go from
// milliseconds to seconds and microseconds: 1500 gives 1 and 500 * 1000 = 500000.
int setValue(int handle, int level, int option, int value) {
    if (option == SO_SNDTIMEO || option == SO_RCVTIMEO) {
        return set(handle, level, option, timeval{value / 1000, value % 1000 * 1000});
    }
    return set(handle, level, option, value);
}

// The system's struct has the flag first and the timeout second, the reverse of LingerOptions.
int setValue(int handle, int level, int option, const LingerOptions& value) {
    return set(handle, level, option, linger{value.lingerFlag, value.timeout});
}

}  // namespace

std::ostream& LingerOptions::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printer.printAttribute("timeout", timeout);
    printer.printAttribute("lingerFlag", lingerFlag);
    printer.end();
    return stream;
}

std::ostream& operator<<(std::ostream& stream, const LingerOptions& options) {
    return stream << "[ " << options.timeout << (options.lingerFlag ? " true ]" : " false ]");
}

int SocketOptions::apply(int handle, const SocketOptions& options) {
    const auto isApplied = [&](const auto& field) {
        const auto& value = options.*field.value;
        // An option that isn't set counts as applied, so it makes no system call and doesn't stop
        // the rest.
        return !value || setValue(handle, field.level, field.option, *value) == 0;
    };
    // The fold over && goes from left to right and stops at the first refusal, so later options
    // aren't tried.
    return std::apply([&](const auto&... fields) { return (isApplied(fields) && ...); }, FIELDS) ? 0 : -1;
}

std::ostream& SocketOptions::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    const auto printField = [&](const auto& field) {
        printer.printIndentation();
        stream << field.name << " = ";
        if (const auto& value = this->*field.value) {
            stream << *value;
        } else {
            stream << "NULL";
        }
        // With a negative spacesPerLevel everything stays on one line.
        if (spacesPerLevel >= 0) stream << '\n';
    };
    printer.start();
    std::apply([&](const auto&... fields) { (printField(fields), ...); }, FIELDS);
    printer.end();
    return stream;
}

}  // namespace Tarnwell::qavso
