#include "demo/program.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <vector>

namespace {

constexpr int PATIENCE_MS = 45'000;  // longer than any limit of the examples

}  // namespace

Program::Program(const std::string& path, const std::string& arguments) {
    std::istringstream stream(arguments);
    std::vector<std::string> words{path};
    words.insert(words.end(), std::istream_iterator<std::string>(stream), {});
    std::vector<char*> argv;
    for (std::string& word : words) argv.push_back(word.data());
    argv.push_back(nullptr);

    std::string password = "KELO_PASSWORD=demo";
    std::vector<char*> environment{password.data()};
    for (char** each = environ; *each; ++each) environment.push_back(*each);
    environment.push_back(nullptr);

    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) throw std::runtime_error("no pipe for " + path);
    process_ = fork();
    if (process_ == 0) {
        const int errors = creat(errors_path_.c_str(), 0600);
        if (dup2(ends[1], STDOUT_FILENO) >= 0 && dup2(errors, STDERR_FILENO) >= 0 &&
            chdir(folder_.path().c_str()) == 0) {
            execve(argv[0], argv.data(), environment.data());
        }
        _exit(127);
    }
    close(ends[1]);
    output_ = ends[0];
    if (process_ < 0) throw std::runtime_error("cannot start " + path);
}

Program::~Program() {
    close(output_);
    if (process_ == 0) return;
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
}

void Program::says(const std::string& expected) {
    if (next_line() != expected + '\n') fail("should have said \"" + expected + '"');
}

void Program::ends(int expected_status) {
    if (!next_line().empty()) fail("should have ended");
    int status = -1;
    waitpid(process_, &status, 0);
    process_ = 0;
    if (!WIFEXITED(status) || WEXITSTATUS(status) != expected_status) {
        fail("should have ended with status " + std::to_string(expected_status));
    }
}

void Program::fail(const std::string& what) const {
    std::ifstream file(errors_path_);
    const std::string errors(std::istreambuf_iterator<char>(file), {});
    throw std::runtime_error("the program " + what + (errors.empty() ? "" : "\nIts standard error:\n" + errors));
}

// Empty at the end of its output.
std::string Program::next_line() {
    std::string line;
    while (!line.ends_with('\n')) {
        pollfd watched{output_, POLLIN, 0};
        if (poll(&watched, 1, PATIENCE_MS) != 1) fail("has fallen silent");
        char letter;
        if (read(output_, &letter, 1) != 1) break;
        line += letter;
    }
    if (!line.empty()) std::printf("  program | %s", line.c_str());
    return line;
}
