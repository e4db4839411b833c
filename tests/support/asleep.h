#pragma once

#include <unistd.h>

#include <fstream>
#include <string>

/// True while the thread of this process with that `gettid` sleeps. One that spins or yields never does.
inline bool is_asleep(pid_t thread) {
    std::string status;
    std::getline(std::ifstream("/proc/self/task/" + std::to_string(thread) + "/stat"), status);
    return status.find(") S ") != std::string::npos;
}
