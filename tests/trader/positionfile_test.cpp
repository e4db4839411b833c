#include "trader/positionfile.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>

#include "support/temporaryfolder.h"

namespace {

using KeloBase::PositionFile;

bool has_locks = true;

}  // namespace

// It stands in front of the system's, to play a file system without locks.
extern "C" int flock(int fd, int operation) noexcept {
    if (has_locks) return static_cast<int>(syscall(SYS_flock, fd, operation));
    errno = ENOLCK;
    return -1;
}

namespace {

TEST(PositionFile, RemembersWhereNothingCanBeLocked) {
    const TemporaryFolder folder;
    has_locks = false;
    PositionFile file;
    for (const int heard : {0, 7}) {
        file.open(folder.path() + "/private.flow", "20250102", "me");
        EXPECT_EQ(file.read(), heard);
        file.write(7);
    }
    has_locks = true;
}

TEST(PositionFile, AForkedChildDoesNotKeepItLocked) {
    const TemporaryFolder folder;
    const std::string path = folder.path() + "/private.flow";
    int life_line[2];
    ASSERT_EQ(pipe(life_line), 0);
    const pid_t program = fork();
    ASSERT_GE(program, 0);
    if (program == 0) {
        PositionFile file;
        file.open(path, "20250102", "me");
        file.write(7);
        const pid_t program_itself = getpid();
        char nothing;
        close(life_line[1]);
        if (fork() == 0) {
            kill(program_itself, SIGKILL);
            _exit(static_cast<int>(read(life_line[0], &nothing, 1)));
        }
        pause();
    }
    waitpid(program, nullptr, 0);
    PositionFile file;
    file.open(path, "20250102", "me");
    EXPECT_EQ(file.read(), 7);
    close(life_line[0]);
    close(life_line[1]);
}

TEST(PositionFile, AProcessThatIsBeingStartedDoesNotKeepItLocked) {
    const TemporaryFolder folder;
    PositionFile file;
    file.open(folder.path() + "/private.flow", "20250102", "me");
    file.write(7);
    const auto child = static_cast<pid_t>(syscall(SYS_fork));  // as ahead of an exec: nobody in the child acts on it
    if (child == 0) pause();
    file.open(folder.path() + "/private.flow", "20250102", "me");
    EXPECT_EQ(file.read(), 7);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

TEST(PositionFile, AnotherOwnerFindsZeroAndLeavesZero) {
    const TemporaryFolder folder;
    if (setxattr(folder.path().c_str(), "user.probe", "", 0, 0) != 0) GTEST_SKIP() << "no extended attributes here";
    const std::string path = folder.path() + "/private.flow";
    for (const char* other : {"me", "m", "us", "me too"}) {
        PositionFile file;
        file.open(path, "20250102", "me");
        file.write(7);
        for (int run = 0; run < 2; ++run) {
            file.open(path, "20250102", other);
            EXPECT_EQ(file.read(), other == std::string("me") ? 7 : 0) << other;
        }
    }
}

}  // namespace
