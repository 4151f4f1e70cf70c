#include "zrkapi_useragentinfo.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace Tarnwell;

TEST(UserAgentInfo, namesTheProcessThatAsks) {
    const auto hasOwnProcess = [] {
        return UserAgentInfo::userAgentString().find(";Pid:" + std::to_string(getpid()) + ';') != std::string::npos;
    };
    EXPECT_TRUE(hasOwnProcess());
    const pid_t child = fork();
    if (child == 0) _exit(hasOwnProcess() ? 0 : 1);
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}
