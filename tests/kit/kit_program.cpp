#include "kit_program.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <stdexcept>
#include <utility>

namespace Tarnwell::kit {
namespace {

constexpr std::chrono::minutes PATIENCE{1};

}  // namespace

Program::Program(std::vector<std::string> arguments) {
    int input[2], output[2];
    if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0) std::abort();
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, input[0], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
    if (const char* emulator = getenv("EMULATOR")) arguments.insert(arguments.begin(), emulator);
    std::vector<char*> argv;
    for (std::string& argument : arguments) argv.push_back(argument.data());
    argv.push_back(nullptr);
    if (posix_spawn(&d_process, argv[0], &actions, nullptr, argv.data(), environ) != 0) std::abort();
    posix_spawn_file_actions_destroy(&actions);
    close(input[0]);
    close(output[1]);
    d_input = input[1];
    d_output = output[0];
}

Program::~Program() {
    if (d_process == 0) return;
    if (std::uncaught_exceptions() > 0) kill(d_process, SIGKILL);
    EXPECT_EQ(finish(), 0) << d_unread;
}

void Program::tell(const std::string& line) const { dprintf(d_input, "%s\n", line.c_str()); }

void Program::interrupt() const {
    if (d_process != 0) kill(d_process, SIGINT);
}

std::string Program::await(const std::string& text) {
    const Clock::time_point deadline = Clock::now() + PATIENCE;
    for (;;) {
        const size_t found = d_unread.find(text), end = d_unread.find('\n', found);
        if (end != std::string::npos) {
            const std::string rest = d_unread.substr(found + text.size(), end - found - text.size());
            d_unread.erase(0, end + 1);
            return rest;
        }
        if (!readMore(deadline)) throw std::runtime_error("The program hasn't printed " + text);
    }
}

int Program::finish() {
    close(d_input);
    const Clock::time_point deadline = Clock::now() + PATIENCE;
    while (readMore(deadline)) continue;
    if (Clock::now() >= deadline) kill(d_process, SIGKILL);
    int status = -1;
    waitpid(std::exchange(d_process, 0), &status, 0);
    close(d_output);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// False at the end of the output, or of the time.
bool Program::readMore(Clock::time_point deadline) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
    pollfd output{d_output, POLLIN, 0};
    if (left.count() <= 0 || poll(&output, 1, static_cast<int>(left.count())) != 1) return false;
    char bytes[4096];
    const ssize_t length = read(d_output, bytes, sizeof bytes);
    if (length > 0) d_unread.append(bytes, length);
    return length > 0;
}

}  // namespace Tarnwell::kit
