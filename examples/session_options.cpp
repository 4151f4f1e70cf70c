// Fills the options of a session, as a program does before it creates one, and prints them.
#include <zrkapi.h>

#include <iostream>
#include <memory>
#include <stdexcept>

namespace {

void check(int code) {
    if (code != 0) throw std::runtime_error(zrkapi_getLastErrorDescription(code));
}

int write(const char* data, int length, void* stream) {
    static_cast<std::ostream*>(stream)->write(data, length);
    return 0;
}

}  // namespace

int main() {
    const std::unique_ptr<zrkapi_SessionOptions, void (*)(zrkapi_SessionOptions*)> owner(zrkapi_SessionOptions_create(),
                                                                                         zrkapi_SessionOptions_destroy);
    zrkapi_SessionOptions* const options = owner.get();
    try {
        // The most wanted server, and one for the days when it is down.
        check(zrkapi_SessionOptions_setServerAddress(options, "ticks.example.com", 8194, 0));
        check(zrkapi_SessionOptions_setServerAddress(options, "backup.example.com", 8194, 1));
        zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, 1);
        zrkapi_SessionOptions_setNumStartAttempts(options, 3);
        check(zrkapi_SessionOptions_setConnectTimeout(options, 2000));
        zrkapi_SessionOptions_setMaxEventQueueSize(options, 100000);

        check(zrkapi_SessionOptions_print(options, write, &std::cout, 0, 4));
    } catch (const std::exception& exception) {
        std::cerr << exception.what() << '\n';
        return 1;
    }
}
