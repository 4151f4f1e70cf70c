// Another process, with this one at its input and its output. Tests find the examples in the folder EXAMPLES, and
// simulated_network in NETWORK.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <string>
#include <vector>

namespace Tarnwell::kit {

class Program {
public:
    explicit Program(std::vector<std::string> arguments);
    ~Program();  // unless finish() was called: it has to end well when its input does
    Program(const Program&) = delete;

    void tell(const std::string& line) const;
    void interrupt() const;  // Ctrl-C

    // What follows the text in the next line that has it. Throws when the program ends before, or takes a minute.
    std::string await(const std::string& text);
    int awaitPort() { return std::stoi(await("listens on port ")); }

    // Ends its input and waits for its end. Returns its exit code, or -1; output() then has all that wasn't read.
    int finish();
    const std::string& output() const { return d_unread; }

private:
    using Clock = std::chrono::steady_clock;

    bool readMore(Clock::time_point deadline);

    pid_t d_process = 0;
    int d_input;
    int d_output;
    std::string d_unread;
};

}  // namespace Tarnwell::kit
