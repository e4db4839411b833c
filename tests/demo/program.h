#pragma once

#include <sys/types.h>

#include <string>

#include "support/temporaryfolder.h"

/// An example program at work, as a customer starts it: in an empty folder, with its password in the environment.
/// Whatever it does otherwise than expected throws std::runtime_error. If it still runs at the end, it is killed.
/// Its standard error, where a login may list the host's interfaces, is shown only in that exception.
class Program {
public:
    /// `arguments` are separated by spaces.
    Program(const std::string& path, const std::string& arguments);
    ~Program();

    /// Waits for its next line, and shows it.
    void says(const std::string& expected);

    /// Waits until it has ended without another word.
    void ends(int expected_status = 0);

private:
    std::string next_line();
    [[noreturn]] void fail(const std::string& what) const;

    const TemporaryFolder folder_;
    const std::string errors_path_ = folder_.path() + "/errors";
    pid_t process_ = 0;
    int output_ = -1;
};

// The scripted fronts take any codes, so the ones below mean nothing.

inline Program one_order(const std::string& front, int volume = 1000) {
    return {EXAMPLES "/one_order",
            "--front " + front +
                " --flow-path . --account 12345 --account-type 0 --investor 12345 --shareholder A123456789"
                " --exchange 1 --security 600000 --direction 2 --price 10.5"
                " --price-type 3 --time-condition 4 --volume-condition 5 --cancel-flag 6 --volume " +
                std::to_string(volume)};
}

inline Program option_order(const std::string& front, int volume = 5) {
    return {EXAMPLES "/option_order",
            "--front " + front +
                " --flow-path . --account 12345 --account-type 0 --investor 12345 --shareholder A123456789"
                " --exchange 1 --security 10004567 --direction 2 --offset-flag 6 --hedge-flag 7 --price 0.125"
                " --price-type 3 --time-condition 4 --volume-condition 5 --volume " +
                std::to_string(volume)};
}

inline Program quotes(const std::string& source, int count) {
    return {EXAMPLES "/quotes", source + " --exchange 1 --security 600000 --count " + std::to_string(count)};
}

inline Program quotes_from_front(const std::string& front, int count) {
    return quotes("--front " + front + " --account 12345 --account-type 0", count);
}

inline Program quotes_from_group(const std::string& group, int count) {
    return quotes("--group " + group + " --interface 127.0.0.1", count);
}
