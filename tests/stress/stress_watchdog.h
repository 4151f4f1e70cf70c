// How a run fails: at once, or because something takes a minute. Only time in which the process runs counts.
#pragma once

#include <functional>
#include <string>

namespace Tarnwell::stress {

// Aborts, so that a debugger or a core file shows all threads as they were.
[[noreturn]] void fail(const std::string& finding);

// Asks again and again what is missing, until the answer is empty.
void awaitNothingMissing(const std::function<std::string()>& whatIsMissing);

void startWatchdog();  // for the life of the process

// While it lives, its thread is in this call. It takes no lock, which would hide races from the thread sanitizer.
class Watched {
public:
    explicit Watched(const char* call);
    ~Watched();
    Watched(const Watched&) = delete;

private:
    size_t d_slot = 0;
};

#define WATCHED(...) (::Tarnwell::stress::Watched(#__VA_ARGS__), __VA_ARGS__)

}  // namespace Tarnwell::stress
